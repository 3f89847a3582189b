/*
 * Walks a model image in place and decides whether its references, sizes and memory plan can be
 * followed. ImageCheck::passes runs the steps in a fixed order: header and free_ranges set the
 * bounds header_end_ and end_ that object tests against, and tensors gathers the sorted offsets
 * that later steps search. Each range that object accepts is collected in extents_, and apart
 * sorts these to find overlaps. The pass also writes to the image: it fills in a fresh free range
 * and tensor capacities of 0. check_image turns the outcome, or a failed allocation, into a result
 * code.
 */
#include "engine/core/check.h"

#include <algorithm>
#include <cstddef>
#include <new>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/core/log.h"
#include "engine/core/memory.h"
#include "engine/core/net.h"
#include "engine/core/runner.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/planner.h"

namespace nyxe::engine {
namespace {

// Upper limit for list lengths. It bounds the time spent on a list and the bytes one can claim:
// 65536 entries of 4 bytes are 256 KiB.
constexpr std::uint32_t kMostLayers = 1 << 16;

// Serves for one pass over one net, because the bounds and collected ranges are never reset.
class ImageCheck {
public:
    explicit ImageCheck(KelN_Net& net) : net_(net) {}

    // The order of the calls matters. object needs both bounds, planner and layers need the sorted
    // tensors, and scratch_apart looks up the shared scratch tensor that extension_fields has
    // checked. The last apart covers the ranges that were added after the first.
    bool passes() {
        // Other processors check the layers that they run, and may have operators of their own. Here only the net's
        // ends are read, and the VPU's parameters are written.
        if (net_.runner_type == kRunnerDsp || net_.runner_type == kRunnerVpu)
            return header() && free_ranges() && end(net_.inputs, KelN_OpType::Input) &&
                   end(net_.outputs, KelN_OpType::Output) && (net_.runner_type == kRunnerDsp || far_parameters());
        // What follows the first `apart` reads the lists again, so nothing may have changed them by overlapping them.
        return header() && free_ranges() && layer_lists() && tensors() && planner() && layers() && apart() && order() &&
               extension_fields() && scratch_apart() && workspace_list() && apart();
    }

private:
    // Half open: `end` is the first offset behind the range. With 64 bits, a 32-bit start plus a
    // 32-bit size cannot wrap.
    struct Extent {
        std::uint64_t start, end;
    };

    // The start of an object of the net.
    bool object(std::uint32_t offset, std::uint64_t size, std::uint32_t alignment = 8) {
        // The size is compared with end_ first, so that the subtraction cannot wrap. With end_ at
        // 1000 and a size of 24, the last offset that passes is 976. Offset 0 fails too, since it
        // lies before header_end_.
        if (offset < header_end_ || offset % alignment != 0 || size > end_ || offset > end_ - size) return false;
        // Recording the same object twice makes apart report an overlap. A caller that looks at an
        // object again, or allows it to be shared, must therefore pop this entry.
        extents_.push_back({offset, offset + size});
        return true;
    }

    // The whole capacity is claimed, not only the entries in use, so nothing else may lie where
    // the list still has room. With a capacity of 0 the reference is not looked at.
    bool array(const KelN_U32Array& list) {
        if (list.count > list.capacity || list.capacity > kMostLayers) return false;
        return list.capacity == 0 || object(list.values, std::uint64_t{list.capacity} * 4, 4);
    }

    // Nothing may change here: resolving a class writes.
    bool end(const KelN_U32Array& list, KelN_OpType type) {
        if (!array(list)) return false;
        for (std::uint32_t i = 0; i < list.count; ++i) {
            const std::uint32_t offset = net_.element(list, i);
            // The size of a layer depends on its class, and the class word is inside the layer. So
            // the common part is checked first, its entry dropped, and the full size claimed once
            // the class is known.
            if (!object(offset, sizeof(KelN_Layer))) return false;
            extents_.pop_back();
            const KelN_Layer& layer = net_.at<KelN_Layer>(offset);
            // The lookup gets a copy, so that what it writes does not reach the image.
            std::uint32_t class_word = layer.class_word;
            const KelN_LayerClass* record = qubo_find_class(class_word).layer;
            if (record == nullptr || record->type != type || !object(offset, record->object_size)) return false;
            if (type == KelN_OpType::Input) continue;
            // With a count of 1, `first` is the offset of the tensor itself and not of a list, so
            // it can be checked as a tensor directly.
            if (layer.inputs.count != 1 || !object(layer.inputs.first, sizeof(KelN_Tensor))) return false;
            extents_.pop_back(); // several outputs may give the same tensor
        }
        return true;
    }

    // One layer writes each tensor, before others read it. So shapes stay as they were inferred.
    bool order() {
        std::vector<std::uint32_t> made;
        const auto is_made = [&](std::uint32_t tensor) { return std::binary_search(made.begin(), made.end(), tensor); };
        const auto visit = [&](const LayerCall& call) -> std::uint32_t {
            const KelN_Layer& layer = call.layer();
            for (std::uint32_t i = 0; i < layer.inputs.count; ++i)
                if (!is_made(net_.element(layer.inputs, i))) return kNetInvalid;
            for (std::uint32_t i = 0; i < layer.outputs.count; ++i) {
                const std::uint32_t tensor = net_.element(layer.outputs, i);
                const std::uint32_t producer = net_.at<KelN_Tensor>(tensor).producer;
                // A producer of 0 means that none is noted; any other value must be the layer
                // being visited.
                if (is_made(tensor) || (producer != 0 && producer != call.offset)) return kNetInvalid;
                made.insert(std::upper_bound(made.begin(), made.end(), tensor), tensor);
            }
            return kNetOk;
        };
        // Tensors that no layer wrote are accepted only if they name no producer.
        return for_all_layers(net_, visit) == kNetOk &&
               std::all_of(between_.begin(), between_.end(), [&](std::uint32_t tensor) {
                   return is_made(tensor) || net_.at<KelN_Tensor>(tensor).producer == 0;
               });
    }

    // A list that must hold references: none may be 0.
    bool list(const KelN_OffsetList& list) {
        // Only lists of two or more entries have an array of their own: 3 entries need 12 bytes at
        // a multiple of 4. A single reference is stored in `first`, and an empty list passes.
        if (list.count > kMostLayers || (list.count > 1 && !object(list.first, std::uint64_t{list.count} * 4, 4)))
            return false;
        for (std::uint32_t i = 0; i < list.count; ++i)
            if (net_.element(list, i) == 0) return false;
        return true;
    }

    // Must come first, as it sets header_end_, the lowest offset that an object may have. It also
    // makes sure that there is room for one free range behind the header, on which the subtraction
    // in free_ranges relies.
    bool header() {
        if (net_.image_size > INT32_MAX || net_.image_size % 4 != 0) return false;
        header_end_ = sizeof(KelN_Net);
        if ((net_.flags & kHasExtension) == 0) return net_.image_size >= header_end_ + sizeof(KelN_Range);
        if (net_.image_size < header_end_ + sizeof(KelN_NetExtension) + sizeof(KelN_Range)) return false;
        // The extension grew by levels, and an image of a lower level may have objects where later
        // fields would be. Level 0 ends before shared_record, level 1 before selected_inputs, and
        // level 2 has the whole record.
        constexpr std::size_t kLevels[] = {offsetof(KelN_NetExtension, shared_record),
                                           offsetof(KelN_NetExtension, selected_inputs), sizeof(KelN_NetExtension)};
        const std::uint32_t level = extension(net_)->level;
        if (level > 2) return false;
        header_end_ += static_cast<std::uint32_t>(kLevels[level]);
        return true;
    }

    // As a writer leaves an image it has one range, all 0, for the space from the first free offset on. One that ran
    // before has the ranges of then.
    bool free_ranges() {
        // The table of free ranges takes up the last bytes of the image. Its start becomes end_,
        // the limit for all objects, so this has to run before the first call of object.
        const std::uint64_t bytes = std::uint64_t{net_.free_count} * sizeof(KelN_Range);
        if (net_.free_count == 0 || bytes > net_.image_size - header_end_) return false;
        end_ = net_.image_size - static_cast<std::uint32_t>(bytes);
        if (net_.first_free < header_end_ || net_.first_free > end_ || net_.first_free % 8 != 0) return false;
        KelN_Range* ranges = &net_.at<KelN_Range>(end_);
        // Only a single range with offset 0 counts as unset; it then gets the space from
        // first_free up to the table.
        if (net_.free_count == 1 && ranges->offset == 0) *ranges = {net_.first_free, end_ - net_.first_free};
        // The first range must reach exactly to the table. The others follow with strictly falling
        // offsets, and those that are not empty are claimed like objects, so an object lying in
        // free space shows up as an overlap.
        if (ranges->offset > end_ || ranges->size != end_ - ranges->offset) return false;
        for (std::uint32_t i = 0; i < net_.free_count; ++i)
            if (ranges[i].offset % 8 != 0 || (ranges[i].size != 0 && !object(ranges[i].offset, ranges[i].size)) ||
                (i > 0 && ranges[i].offset >= ranges[i - 1].offset))
                return false;
        return true;
    }

    // Claims only the arrays themselves. What their entries refer to is checked by tensors and
    // layers.
    bool layer_lists() {
        return array(net_.tensors) && array(net_.inputs) && array(net_.middle) && array(net_.outputs);
    }

    // Each tensor is claimed once here, so one that is listed twice fails in apart. The offsets
    // are sorted because the later lookups are binary searches.
    bool tensors() {
        for (std::uint32_t i = 0; i < net_.tensors.count; ++i) {
            const std::uint32_t offset = net_.element(net_.tensors, i);
            if (!object(offset, sizeof(KelN_Tensor)) || !tensor_type(offset)) return false;
            between_.push_back(offset);
        }
        std::sort(between_.begin(), between_.end());
        return true;
    }

    // An unknown type has an element size of 0. Refusing it here also keeps constants from
    // dividing by 0 in its alignment test.
    bool tensor_type(std::uint32_t offset) { return element_size(net_.at<KelN_Tensor>(offset).type) != 0; }

    // A layer's class must suit the list that names it: input layers in `inputs`, output layers in
    // `outputs`, and neither kind in `middle`.
    bool layers() {
        const auto check = [&](const KelN_U32Array& list, auto allowed) {
            for (std::uint32_t i = 0; i < list.count; ++i)
                if (!layer(net_.element(list, i), allowed)) return false;
            return true;
        };
        const auto input = [](KelN_OpType type) { return type == KelN_OpType::Input; };
        const auto output = [](KelN_OpType type) { return type == KelN_OpType::Output; };
        const auto middle = [&](KelN_OpType type) { return !input(type) && !output(type); };
        return check(net_.inputs, input) && check(net_.middle, middle) && check(net_.outputs, output);
    }

    // Claims the common part first and then the size that the class asks for, rounded up to a
    // multiple of 8: 100 bytes become 104. The three lists are checked before any of their entries
    // is followed.
    template <class Allowed> bool layer(std::uint32_t offset, Allowed allowed) {
        if (!object(offset, sizeof(KelN_Layer))) return false;
        const LayerCall call{net_, offset};
        const KelN_LayerClass* record = find_layer_class(call);
        if (record == nullptr || !allowed(record->type)) return false;
        extents_.pop_back();
        if (!object(offset, (record->object_size + 7) & ~7u)) return false;
        const KelN_Layer& layer = call.layer();
        if (!list(layer.outputs) || !list(layer.inputs) || !list(layer.constants)) return false;
        return known_tensors(layer.outputs) && known_tensors(layer.inputs) && constants(call) && environment(call);
    }

    // Being among the sorted offsets is enough, as tensors has already checked each of those as an
    // object.
    bool known_tensors(const KelN_OffsetList& list) {
        for (std::uint32_t i = 0; i < list.count; ++i)
            if (!std::binary_search(between_.begin(), between_.end(), net_.element(list, i))) return false;
        return true;
    }

    // Constants lie in the weights, whose size create has compared with the caller's.
    bool constants(const LayerCall& call) {
        const KelN_Layer& layer = call.layer();
        for (std::uint32_t i = 0; i < layer.constants.count; ++i) {
            const std::uint32_t offset = net_.element(layer.constants, i);
            if (!object(offset, sizeof(KelN_Tensor)) || !tensor_type(offset)) return false;
            const KelN_Tensor& tensor = net_.at<KelN_Tensor>(offset);
            // Offsets of constants count from 8, so the first usable one lies behind the weights'
            // header plus 8. With 1000 bytes of weights, a constant of 100 bytes may start at 908
            // at the latest, since 908 + 100 = 1000 + 8.
            constexpr std::uint64_t kFirst = sizeof(KelN_WeightsHeader) + 8;
            // For OpenCL the size follows from where the elements are placed, which need not match
            // the plain size of the tensor.
            const std::uint64_t bytes = net_.runner_type == kRunnerOpenCl
                                            ? size_product(constant_places(call, i).end, element_size(tensor.type))
                                            : tensor_bytes(tensor);
            if (tensor.block < kFirst || tensor.block % std::min(4u, element_size(tensor.type)) != 0 ||
                tensor.block + bytes > std::uint64_t{net_.weights_size} + 8)
                return false;
        }
        return true;
    }

    // The class is found from the environment itself, so its first word is checked before the full
    // size is known. For this processor the operator must also belong to the layer's class, and
    // any scratch block that it notes must lie in the workspace.
    bool environment(const LayerCall& call) {
        const std::uint32_t offset = call.layer().environment;
        if (!object(offset, sizeof(std::uint32_t))) return false;
        const KelN_OpEnvClass* record = find_environment_class(call);
        extents_.pop_back();
        if (record == nullptr)
            return KELN_LOG("Error: the operator of the layer at %u is unknown.", call.offset), false;
        // Images in the long form may hold a larger record for the same operator, and then that
        // size has to fit.
        const LongEnvironment* in_long = has_long_form(net_) ? find_long_environment(record->id) : nullptr;
        if (!object(offset, in_long != nullptr ? in_long->size : record->object_size)) return false;
        if (net_.runner_type == kRunnerOpenCl) return is_gpu_environment(*find_layer_class(call), record->id);
        if (net_.runner_type != kRunnerCpu) return true;
        if (!is_cpu_environment(*find_layer_class(call), record->id)) return false;
        if (record->scratch_bytes == nullptr) return true;
        const std::uint32_t* words = &net_.at<std::uint32_t>(offset);
        return in_workspace(words[1], words[record->scratch_size_word]);
    }

    // Offsets in the workspace count from 8. Every block starts at a multiple of 16 in memory.
    bool in_workspace(std::uint64_t offset, std::uint64_t size) const {
        // Builds before 37 count from 0. For later ones, offset 24 with 100 bytes is position 16,
        // a multiple of 16, and needs a workspace of at least 116 bytes. A size of 0 passes with
        // whatever offset.
        const std::uint64_t first = net_.build_number < 37 ? 0 : 8;
        return size == 0 ||
               (offset >= first && (offset - first) % 16 == 0 && offset - first + size <= net_.workspace_size);
    }

    bool planner() {
        // A net can do without a planner only if it has no tensors to place.
        if (net_.planner == 0) return net_.tensors.count == 0;
        if (!object(net_.planner, sizeof(std::uint32_t))) return false;
        const KelN_MemPlannerClass* record = find_planner_class(net_);
        extents_.pop_back();
        // The planner must be the one for the net's runner, because the record is read as that
        // type afterwards.
        const std::uint32_t wanted = net_.runner_type == kRunnerOpenCl ? kOpenClPlannerId : kCpuPlannerId;
        if (record == nullptr || record->id != wanted || !object(net_.planner, record->object_size)) return false;
        return wanted == kCpuPlannerId ? plan() : gpu_plan();
    }

    // Every tensor's block lies in the workspace and holds its shape. What it may grow to is noted in the tensor.
    bool plan() {
        const KelN_MemPlanner& planner = net_.at<KelN_MemPlanner>(net_.planner);
        if (planner.total > net_.workspace_size || planner.region != 0 || planner.starts.count > kMostLayers)
            return false;
        // The list helper is not used here because it refuses entries of 0, and 0 is a valid start
        // in builds before 37.
        if (planner.starts.count > 1 && !object(planner.starts.first, std::uint64_t{planner.starts.count} * 4, 4))
            return false;
        for (const std::uint32_t offset : between_) {
            KelN_Tensor& tensor = net_.at<KelN_Tensor>(offset);
            // Block numbers count from 1: block 3 has its start in entry 2. A tensor with block 0
            // has no place in the workspace and is passed over.
            if (tensor.block > planner.starts.count) return false;
            if (tensor.block == 0) continue;
            // A capacity of 0 is replaced by the size of the present shape. It is capped and not
            // cut to 32 bits, else a shape of 4 GiB and 16 bytes would be noted as 16.
            if (tensor.capacity == 0)
                tensor.capacity = static_cast<std::uint32_t>(std::min<std::uint64_t>(tensor_bytes(tensor), UINT32_MAX));
            const std::uint32_t start = net_.element(planner.starts, tensor.block - 1);
            if (!in_workspace(start, tensor.capacity)) return false;
        }
        return true;
    }

    // Where the plan puts a tensor in the workspace.
    Extent place(std::uint32_t offset) const {
        const KelN_Tensor& tensor = net_.at<KelN_Tensor>(offset);
        // The empty extent overlaps nothing, so a tensor without a block never causes a refusal.
        if (tensor.block == 0) return {0, 0};
        const std::uint32_t start = net_.element(net_.at<KelN_MemPlanner>(net_.planner).starts, tensor.block - 1);
        return {start, std::uint64_t{start} + tensor.capacity};
    }

    // Operators keep tables in scratch memory while they write their outputs, so neither may lie over the other.
    bool scratch_apart() {
        if (net_.runner_type != kRunnerCpu) return true;
        const KelN_NetExtension* more = extension(net_);
        const std::uint32_t shared = more != nullptr ? more->scratch : 0;
        return for_all_layers(net_, [&](const LayerCall& call) -> std::uint32_t {
                   const KelN_OpEnvClass* record = find_environment_class(call);
                   const std::uint32_t* words = &net_.at<std::uint32_t>(call.layer().environment);
                   const Extent own = record->scratch_bytes != nullptr
                                          ? Extent{words[1], std::uint64_t{words[1]} + words[record->scratch_size_word]}
                                          : Extent{0, 0};
                   const Extent common =
                       shared != 0 && record->id == kCachedConvolutionId ? place(shared) : Extent{0, 0};
                   for (const KelN_OffsetList& list : {call.layer().inputs, call.layer().outputs})
                       for (std::uint32_t i = 0; i < list.count; ++i) {
                           const std::uint32_t tensor = net_.element(list, i);
                           // Tensors at the net's ends may use a caller's buffer, whose size the plan does not know.
                           if (tensor == shared || overlap(place(tensor), own) || overlap(place(tensor), common))
                               return kNetInvalid;
                       }
                   return kNetOk;
               }) == kNetOk;
    }

    static bool overlap(const Extent& a, const Extent& b) {
        // Ranges that only touch are apart, such as 0 to 16 and 16 to 32. The first two tests are
        // needed for empty ranges: 20 to 20 would otherwise count as overlapping 0 to 64.
        return a.start < a.end && b.start < b.end && a.start < b.end && b.start < a.end;
    }

    // Every tensor has a block, and every block a description.
    bool gpu_plan() {
        const KelN_CL_MemPlanner& plan = net_.at<KelN_CL_MemPlanner>(net_.planner);
        if (!array(plan.map) || !array(plan.blocks)) return false;
        for (std::uint32_t i = 0; i < plan.map.count; ++i) {
            if (!object(net_.element(plan.map, i), sizeof(std::uint32_t), 4)) return false;
            extents_.pop_back(); // tensors may share the number of their block
        }
        // Whether there is a map decides which kind of record describes a block, and so how many
        // bytes each must have.
        const bool mapped = plan.map.count != 0;
        for (std::uint32_t i = 0; i < plan.blocks.count; ++i)
            if (!object(net_.element(plan.blocks, i), mapped ? sizeof(KelN_CL_MappedBlock) : sizeof(KelN_Tensor)))
                return false;
        return std::all_of(between_.begin(), between_.end(), [&](std::uint32_t offset) {
            // Numbers count from 1 here as well, so 0 is no block and the number of blocks is
            // itself a valid number.
            const std::uint32_t number = block_number(net_, net_.at<KelN_Tensor>(offset));
            return number != 0 && number <= plan.blocks.count;
        });
    }

    bool extension_fields() {
        const KelN_NetExtension* more = extension(net_);
        if (more == nullptr) return true;
        if (net_.runner_type == kRunnerCpu && more->scratch != 0 &&
            !std::binary_search(between_.begin(), between_.end(), more->scratch))
            return false;
        // The selection lists are part of the record only from level 2 on. Below that, these bytes
        // may belong to other objects and must not be read as lists.
        if (more->level >= 2 && !(selection(more->selected_inputs) && selection(more->selected_middle) &&
                                  selection(more->selected_outputs)))
            return false;
        return parameters(*more);
    }

    // Keyed parameters lie within layers, behind their headers.
    bool parameters(const KelN_NetExtension& more) {
        return parameter_lists(more) && all_values(more, [&](std::uint32_t value) { return in_layer(value); });
    }

    // Those of layers that are not known here lie anywhere but in what is known.
    bool far_parameters() {
        const KelN_NetExtension* more = extension(net_);
        if (more == nullptr) return true;
        // apart has to run before the search, because it sorts the ranges by start and makes sure
        // that they do not overlap. Then only the two neighbours of a value matter. Between ranges
        // 100 to 200 and 240 to 300, the value 236 fits with its 4 bytes, while 198 and 238 do
        // not.
        return parameter_lists(*more) && apart() && all_values(*more, [&](std::uint32_t value) {
                   const auto next = std::upper_bound(extents_.begin(), extents_.end(), value,
                                                      [](std::uint64_t a, const Extent& b) { return a < b.start; });
                   return value >= header_end_ && std::uint64_t{value} + 4 <= end_ &&
                          (next == extents_.end() || std::uint64_t{value} + 4 <= next->start) &&
                          (next == extents_.begin() || (next - 1)->end <= value);
               });
    }

    // Keys and values are parallel arrays of the same length, each claimed on its own.
    bool parameter_lists(const KelN_NetExtension& more) {
        const std::uint64_t bytes = std::uint64_t{more.key_count} * 4;
        return more.key_count == 0 ||
               (more.key_count <= kMostLayers && object(more.keys, bytes, 4) && object(more.values, bytes, 4));
    }

    template <class Allowed> bool all_values(const KelN_NetExtension& more, const Allowed& allowed) {
        // Without keys the reference to the values has not been checked, so it must not be
        // followed. A value of 0 stands for no place and is skipped.
        if (more.key_count == 0) return true;
        const std::uint32_t* values = &net_.at<std::uint32_t>(more.values);
        return std::all_of(values, values + more.key_count,
                           [&](std::uint32_t value) { return value == 0 || allowed(value); });
    }

    // An entry must be one of the net's own layers, in whichever of the three lists.
    bool selection(const KelN_U32Array& list) {
        if (!array(list)) return false;
        for (std::uint32_t i = 0; i < list.count; ++i) {
            const std::uint32_t layer = net_.element(list, i);
            if (!KelN_U32Array_Contains(net_, net_.inputs, layer) &&
                !KelN_U32Array_Contains(net_, net_.middle, layer) && !KelN_U32Array_Contains(net_, net_.outputs, layer))
                return false;
        }
        return true;
    }

    bool in_layer(std::uint32_t value) {
        // The visitor's result is used the other way round here: a match gives 1, which ends the
        // walk, so a result other than 0 means found.
        return for_all_layers(net_, [&](const LayerCall& call) -> std::uint32_t {
                   const std::uint32_t size = find_layer_class(call)->object_size;
                   return value >= call.offset + sizeof(KelN_Layer) && value + 4 <= call.offset + size;
               }) != 0;
    }

    bool workspace_list() {
        const KelN_FreeList& free = net_.workspace_list;
        if (free.count > free.capacity || free.capacity > kMostLayers) return false;
        return free.capacity == 0 || object(free.ranges, std::uint64_t{free.capacity} * sizeof(KelN_Range), 4);
    }

    // After sorting by start, comparing neighbours is enough: if two ranges overlap, some
    // neighbouring pair does too. 8 to 40 and 40 to 56 pass, 8 to 40 and 32 to 56 do not.
    bool apart() {
        std::sort(extents_.begin(), extents_.end(), [](const Extent& a, const Extent& b) { return a.start < b.start; });
        return std::adjacent_find(extents_.begin(), extents_.end(),
                                  [](const Extent& a, const Extent& b) { return a.end > b.start; }) == extents_.end();
    }

    KelN_Net& net_;
    std::uint32_t header_end_ = 0;
    // Where the table of free ranges starts; no object may reach beyond it.
    std::uint32_t end_ = 0;
    std::vector<Extent> extents_;
    std::vector<std::uint32_t> between_; // offsets of the tensors between layers
};

} // namespace

// The collected lists grow with the image, so memory can run out during the check. That is caught
// here and reported as kNetTooSmall, apart from the code for a damaged image.
std::uint32_t check_image(KelN_Net& net) {
    try {
        if (ImageCheck(net).passes()) return kNetOk;
        return KELN_FAIL(kNetInvalid, "Error: the model image is damaged.");
    } catch (const std::bad_alloc&) {
        return kNetTooSmall;
    }
}

} // namespace nyxe::engine
