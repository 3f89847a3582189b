// Whether every operator is there as a whole. What a new one lacks is named here.
#include "engine/core/catalogue.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/core/runner.h"

namespace nyxe::engine {
namespace {

// Checks the table of layers and the table of environments against each other. One test goes from
// the layers to the parts they name, looking up each id through this function, and another goes
// from the environments back to a layer that uses them. Between them stands a check of the layers
// that prepare_code() marks.
const KelN_OpEnvClass* environment(std::uint32_t id) {
    std::uint32_t word = kIdBit | id;
    return qubo_find_class(word).environment;
}

TEST(Catalogue, HasAllPartsOfEveryOperator) {
    for (const KelN_LayerClass& layer : all_layer_classes()) {
        const auto [processor, wide, deep, gpu] = layer.environments;
        // An id of 0 means that the layer names no such environment, which is allowed. Any other
        // must be found and have a function to run.
        const auto there = [](std::uint32_t id) {
            return id == 0 || (environment(id) != nullptr && environment(id)->run != nullptr);
        };
        EXPECT_NE(layer.rules, nullptr) << layer.name << " has no shape rule in layers/";
        for (const std::uint32_t id : {processor, wide, deep})
            EXPECT_TRUE(there(id)) << layer.name << " lacks its environment " << id << " in cpu/";
        EXPECT_TRUE(there(gpu)) << layer.name << " lacks its environment " << gpu << " in opencl/operators.cpp";
    }
}

TEST(Catalogue, SaysWhichLayersToolsPrepare) {
    const auto prepared = [](const KelN_LayerClass& layer) { return prepare_code(layer.type) == 1; };
    // An exact count: a new layer with a code of 1 has to raise it.
    EXPECT_EQ(std::ranges::count_if(all_layer_classes(), prepared), 10);
    EXPECT_EQ(prepare_code(KelN_OpType::ReLU), 1u);
    EXPECT_EQ(prepare_code(KelN_OpType::Sigmoid), 0u);
}

TEST(Catalogue, HasAnOperatorForEveryEnvironment) {
    for (const ClassRecord& record : all_classes()) {
        if (record.environment == nullptr) continue;
        const std::uint32_t id = record.environment->id;
        const auto uses = [&](const KelN_LayerClass& layer) {
            return is_cpu_environment(layer, id) || is_gpu_environment(layer, id);
        };
        EXPECT_TRUE(std::ranges::any_of(all_layer_classes(), uses))
            << "no operator in core/operator_list.inc has the environment " << id;
    }
}

} // namespace
} // namespace nyxe::engine
