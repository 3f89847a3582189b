// All classes that objects of a net can have, and how an object's class word leads to them. The word holds an id, with
// the top bit set, until it is first resolved; then the index in the order of the ids.
#pragma once

#include <cstdint>
#include <span>

#include "engine/core/operators.h"

namespace nyxe::engine {

inline constexpr std::uint32_t kCpuPlannerId = 106;
inline constexpr std::uint32_t kOpenClPlannerId = 130;
inline constexpr std::uint32_t kIdBit = 0x80000000;

// Ids of the environments that an operator's layers get; 0: there is none. See operator_list.inc.
struct OperatorEnvironments {
    std::uint32_t processor = 0, wide = 0, deep = 0, gpu = 0;
};

struct KelN_LayerClass {
    std::uint32_t id;
    KelN_OpType type;
    std::uint32_t object_size;
    const char* name;
    OperatorEnvironments environments;
    const LayerRules* rules = nullptr; // null: not built
};

struct KelN_MemPlannerClass {
    std::uint32_t id;
    std::uint32_t object_size;
    std::uint32_t (*reserve)(KelN_Net& net, std::uint32_t planner);
    std::uint32_t (*bind)(KelN_Net& net, std::uint32_t planner, std::uint32_t tensor);
    std::uint32_t (*unbind)(KelN_Net& net, std::uint32_t planner, std::uint32_t tensor);
    std::uint32_t (*release)(KelN_Net& net, std::uint32_t planner);
};

extern const KelN_MemPlannerClass kCpuPlanner;
extern const KelN_MemPlannerClass kOpenClPlanner;

// What an index stands for: at most one of them.
struct ClassRecord {
    const KelN_LayerClass* layer = nullptr;
    const KelN_OpEnvClass* environment = nullptr;
    const KelN_MemPlannerClass* planner = nullptr;
};

// Resolves the class word of an object. An unknown class gives an empty record and leaves the word.
ClassRecord qubo_find_class(std::uint32_t& class_word);

// The class of one kind; null for every other kind.
const KelN_LayerClass* find_layer_class(const LayerCall& call);
const KelN_OpEnvClass* find_environment_class(const LayerCall& call);
const KelN_MemPlannerClass* find_planner_class(KelN_Net& net);

// The class of an operator's layers; null when there is none.
const KelN_LayerClass* find_layer_class(KelN_OpType type);
// What the format's tables say of these layers for tools that prepare nets: 1 or 0. The engine never asks.
std::uint32_t prepare_code(KelN_OpType type);
// Those of all operators.
std::span<const KelN_LayerClass> all_layer_classes();
// Everything that a class word can lead to.
std::span<const ClassRecord> all_classes();

// Index of a value in ascending values, or -1.
std::int32_t qubo_bsearch_u32(std::span<const std::uint32_t> values, std::uint32_t value);

} // namespace nyxe::engine
