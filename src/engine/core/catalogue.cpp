/*
 * Joins the tables of layers, environments and planners into one catalogue and finds classes in it
 * by id, index or operator. It is built at the first request: ids are gathered in ascending order,
 * then each class is recorded at its id's place. An object's class word goes through
 * qubo_find_class, which turns an id into that place and stores it in the word for the next time.
 * The find functions on top of it pick out one kind of class and give null for the others.
 */
#include "engine/core/catalogue.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <vector>

namespace nyxe::engine {
namespace {

// clang-format off
// The ids of the format. The index of a class is its id's place among them; ids that only our tables name come last.
constexpr std::uint32_t kFormatIds[] = {
    0, 1, 2, 3, 4, 5, 6, 7, 8, 29, 30, 31, 34, 37, 38, 41, 43, 46, 49, 52, 55, 58, 61, 63, 106, 107, 108, 109, 110,
    111, 112, 113, 117, 121, 122, 123, 124, 125, 126, 127, 128, 129, 130, 131, 132, 133, 134, 136, 139, 141, 181, 183,
    185, 192, 194, 195, 204, 206, 232, 237, 239, 240, 242, 250, 252, 253, 254, 255, 256, 257, 258, 259, 260, 261, 265,
    271, 274, 275, 276, 277, 278, 279, 280, 281, 282, 283, 284, 285, 286, 287, 288, 289, 290, 291, 292, 293, 294, 296,
    297, 299, 301, 302, 303, 304, 306, 308, 310, 311, 312, 313, 315, 316, 324, 341, 343, 378, 379, 380, 390, 391, 393,
    408, 409, 410, 411, 413, 440, 442, 444, 446, 447, 448, 449, 450, 453, 459, 460, 462, 463, 466, 469, 477, 580, 584,
    593, 594, 609, 610, 611, 613, 615, 616, 617, 618, 620, 621, 622, 623, 624, 625, 629, 636, 640, 643, 644, 645, 646,
    648, 649, 651, 653, 654, 656, 658, 660, 662, 664, 666, 668, 671, 678, 679, 681, 682, 683, 684, 685, 686, 687, 688,
    689, 690, 691, 693, 694, 696, 698, 699, 700, 701, 702, 703, 704, 705, 707, 709, 711, 713, 715, 717, 719, 720, 721,
    722, 724, 726, 728, 730, 732, 733, 734, 735, 736, 737, 738, 739, 740, 741, 742, 743, 744, 745, 794, 795, 797, 823,
    824, 828, 829, 830, 832, 833, 835, 839, 840, 841, 842, 859, 861, 867, 868, 869, 870, 871, 872, 873, 874, 876, 879,
    880, 881, 883, 887, 888, 889, 892, 901, 906, 908, 953, 974, 976, 978, 980, 984, 987, 988, 991, 992, 993, 994, 999,
    1000, 1001, 1002,
};

// clang-format on

constexpr KelN_LayerClass kLayerClasses[] = {
#define OPERATOR(name, code, id, size, ...) {id, KelN_OpType::name, size, #name, {__VA_ARGS__}},
#include "engine/core/operator_list.inc"
#undef OPERATOR
};

// The ids ascend, so the last is the largest: from 1003 on an id is new.
constexpr bool is_new_id(std::uint32_t id) { return id > *std::rbegin(kFormatIds); }

// Looks for a neighbour that doesn't rise, which also rules out doubles. kOperators relies on it,
// as it takes the last code for the largest.
static_assert(std::ranges::adjacent_find(kLayerClasses, std::ranges::greater_equal{}, &KelN_LayerClass::type) ==
                  std::end(kLayerClasses),
              "the codes of the operators must ascend");
static_assert(std::ranges::all_of(kLayerClasses,
                                  [](const KelN_LayerClass& layer) {
                                      // Two layers with one id would overwrite each other's
                                      // record. A new id below the format's last would push the
                                      // ids behind it to other indices, and class words that hold
                                      // an index would lead elsewhere.
                                      return std::ranges::count(kLayerClasses, layer.id, &KelN_LayerClass::id) == 1 &&
                                             (is_new_id(layer.id) || std::ranges::binary_search(kFormatIds, layer.id));
                                  }),
              "a layer's id is its own, and a new one lies above those of the format");

// One place for each code up to the largest, including codes that no layer has.
constexpr auto kOperators = static_cast<std::size_t>(std::rbegin(kLayerClasses)->type) + 1;

// The records and by_operator point into `layers`, so a copy of the catalogue would still point
// into the one it was made from.
struct Catalogue {
    std::array<KelN_LayerClass, std::size(kLayerClasses)> layers;
    std::vector<std::uint32_t> ids{std::begin(kFormatIds), std::end(kFormatIds)};
    std::vector<ClassRecord> classes; // one for each id
    std::array<KelN_LayerClass*, kOperators> by_operator{};

    Catalogue() {
        const OperatorFamily environments[] = {kInputOutputCpu, kConvolutionCpu, kPoolingCpu,    kCurvesCpu,
                                               kEltwiseCpu,     kScalingCpu,     kConversionCpu, kArrangementCpu,
                                               kStatisticsCpu,  kResamplingCpu,  kCameraCpu,     kDetectionCpu,
                                               kOpenClOperators};
        // All ids have to be in before `classes` gets its size, since each insertion shifts the
        // places behind it. For an environment too, an id should be the format's or lie above its
        // last: 32 would move 34 from index 12 to 13.
        for (const KelN_LayerClass& layer : kLayerClasses) add_id(layer.id);
        for (const OperatorFamily& family : environments)
            for (const KelN_OpEnvClass& environment : family) add_id(environment.id);
        classes.resize(ids.size());

        // The table is constant, and the rules are still to be attached, hence a copy that can be
        // written.
        std::copy(std::begin(kLayerClasses), std::end(kLayerClasses), layers.begin());
        for (KelN_LayerClass& layer : layers) {
            record(layer.id).layer = &layer;
            by_operator[static_cast<std::size_t>(layer.type)] = &layer;
        }
        // Needs by_operator filled, and a layer class for each type that has rules, as the pointer
        // isn't checked. Operators that no family covers keep null rules.
        for (const LayerFamily& family : {kInputOutputLayers, kConvolutionLayers, kArrangementLayers,
                                          kElementwiseLayers, kStatisticsLayers, kCameraLayers, kResamplingLayers})
            for (const LayerRules& rules : family) by_operator[static_cast<std::size_t>(rules.type)]->rules = &rules;
        for (const OperatorFamily& family : environments)
            for (const KelN_OpEnvClass& environment : family) record(environment.id).environment = &environment;
        // Both planner ids are among the format's, so they need no add_id.
        record(kCpuPlannerId).planner = &kCpuPlanner;
        record(kOpenClPlannerId).planner = &kOpenClPlanner;
    }

private:
    // Keeps the ids ascending for the binary search and takes an id that is already there only
    // once.
    void add_id(std::uint32_t id) {
        const auto place = std::ranges::lower_bound(ids, id);
        if (place == ids.end() || *place != id) ids.insert(place, id);
    }
    // The id must have been added before: the search gives -1 for others, which would index far
    // outside.
    ClassRecord& record(std::uint32_t id) { return classes[static_cast<std::size_t>(qubo_bsearch_u32(ids, id))]; }
};

const Catalogue& catalogue() {
    // Built once, even when several threads ask first at the same time. What is handed out from it
    // stays valid while the program runs.
    static const Catalogue all;
    return all;
}

} // namespace

std::int32_t qubo_bsearch_u32(std::span<const std::uint32_t> values, std::uint32_t value) {
    const auto found = std::lower_bound(values.begin(), values.end(), value);
    return found != values.end() && *found == value ? static_cast<std::int32_t>(found - values.begin()) : -1;
}

ClassRecord qubo_find_class(std::uint32_t& class_word) {
    const Catalogue& all = catalogue();
    // The word 0x8000001D names id 29, which has index 9. The word becomes 9, and later calls skip
    // the search.
    if ((class_word & kIdBit) != 0) {
        const std::int32_t index = qubo_bsearch_u32(all.ids, class_word & ~kIdBit);
        if (index < 0) return {};
        class_word = static_cast<std::uint32_t>(index);
    }
    // Index 0 never leads to a class, so a cleared word gives an empty record, as does one past
    // the end.
    return class_word != 0 && class_word < all.classes.size() ? all.classes[class_word] : ClassRecord{};
}

const KelN_LayerClass* find_layer_class(const LayerCall& call) {
    // The word is passed by reference from the layer itself, so this also resolves it inside the
    // net.
    return qubo_find_class(call.layer().class_word).layer;
}

const KelN_OpEnvClass* find_environment_class(const LayerCall& call) {
    const std::uint32_t environment = call.layer().environment;
    // Offset 0 means that the layer has no environment; reading a class word there would take the
    // image's first bytes for one.
    return environment != 0 ? qubo_find_class(call.net.at<std::uint32_t>(environment)).environment : nullptr;
}

const KelN_MemPlannerClass* find_planner_class(KelN_Net& net) {
    return net.planner != 0 ? qubo_find_class(net.at<std::uint32_t>(net.planner)).planner : nullptr;
}

const KelN_LayerClass* find_layer_class(KelN_OpType type) {
    // A negative code turns into a huge one here and fails the comparison. Codes in the gaps
    // between operators find null.
    const auto code = static_cast<std::size_t>(type);
    return code < kOperators ? catalogue().by_operator[code] : nullptr;
}

std::uint32_t prepare_code(KelN_OpType type) {
    using Op = KelN_OpType;
    constexpr Op kPrepared[] = {Op::ReLU, Op::Flatten, Op::Reshape, Op::Copy,  Op::PReLU,
                                Op::Op24, Op::Scale,   Op::Op30,    Op::ReLU6, Op::Op109};
    return std::ranges::count(kPrepared, type) != 0;
}

std::span<const KelN_LayerClass> all_layer_classes() { return catalogue().layers; }
// In the order of the indices, with empty records where an id has no class in the tables.
std::span<const ClassRecord> all_classes() { return catalogue().classes; }

} // namespace nyxe::engine
