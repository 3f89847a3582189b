// Runs of a part of the net: only what some of its outputs need, from some of its inputs.
#include <algorithm>
#include <memory>
#include <new>

#include "engine/core/log.h"
#include "engine/core/memory.h"
#include "engine/core/net.h"

namespace nyxe::engine {
namespace {

bool within(const std::uint32_t* indexes, std::uint32_t count, std::uint32_t limit) {
    return indexes != nullptr && count <= limit &&
           std::all_of(indexes, indexes + count, [&](std::uint32_t index) { return index < limit; });
}

// Which middle layers the outputs need. Layers stand behind those that they read from, so one pass backwards finds all.
class Needed {
public:
    Needed(KelN_Net& net, const std::uint32_t* inputs, std::uint32_t input_count)
        : net_(net), inputs_(inputs), input_count_(input_count),
          marks_(new (std::nothrow) bool[net.middle.count + std::size_t{1}]()) {}

    bool ready() const { return marks_ != nullptr; }
    bool operator[](std::uint32_t index) const { return marks_[index]; }

    std::uint32_t count() const {
        return static_cast<std::uint32_t>(std::count(marks_.get(), marks_.get() + net_.middle.count, true));
    }

    // False when something that the layer reads comes from an input that was not selected.
    bool mark_sources(std::uint32_t layer) {
        const LayerCall call{net_, layer};
        for (std::uint32_t i = 0; i < call.inputs(); ++i)
            if (!mark(call.input(i).producer)) return false;
        return call.inputs() > 0;
    }

private:
    bool mark(std::uint32_t producer) {
        for (std::uint32_t i = 0; i < input_count_; ++i)
            if (net_.element(net_.inputs, inputs_[i]) == producer) return true;
        for (std::uint32_t i = 0; i < net_.middle.count; ++i)
            if (net_.element(net_.middle, i) == producer) return marks_[i] = true;
        return false;
    }

    KelN_Net& net_;
    const std::uint32_t* inputs_;
    std::uint32_t input_count_;
    std::unique_ptr<bool[]> marks_;
};

// Room for `needed` layers in a list that may have some. Little is left in an image, so a list that was made once
// serves all later selections, and holds all layers where they fit.
bool reserve(KelN_Net& net, KelN_U32Array& list, std::uint32_t needed, std::uint32_t all) {
    if (list.capacity >= needed) return true;
    KelN_U32Array larger{};
    if (!KelN_U32Array_Init(net, larger, all) && !KelN_U32Array_Init(net, larger, needed)) return false;
    for (std::uint32_t i = 0; i < list.count; ++i) KelN_U32Array_Insert(net, larger, i, net.element(list, i));
    KelN_U32Array_Free(net, list);
    list = larger;
    return true;
}

bool selects(KelN_Net& net) {
    const KelN_NetExtension* more = extension(net);
    return more != nullptr && more->level >= 2;
}

} // namespace

std::uint32_t KelN_Net_ResetSelection(KelN_Net& net) {
    if (!selects(net)) return kNetUnsupported;
    KelN_NetExtension& more = *extension(net);
    for (KelN_U32Array* list : {&more.selected_inputs, &more.selected_middle, &more.selected_outputs}) list->count = 0;
    net.flags &= ~std::uint32_t{kRunsSelection};
    net.flags |= kSetupNeeded; // shapes may have changed while other layers ran
    return kNetOk;
}

std::uint32_t KelN_Net_SelectIO(KelN_Net& net, const std::uint32_t* inputs, std::uint32_t input_count,
                                const std::uint32_t* outputs, std::uint32_t output_count) {
    if (!selects(net)) return kNetUnsupported;
    if (!within(inputs, input_count, net.inputs.count) || !within(outputs, output_count, net.outputs.count))
        return kNetInvalid;
    Needed needed(net, inputs, input_count);
    if (!needed.ready()) return kNetTooSmall;
    for (std::uint32_t i = 0; i < output_count; ++i)
        if (!needed.mark_sources(net.element(net.outputs, outputs[i]))) return kNetSelection;
    for (std::uint32_t i = net.middle.count; i-- > 0;)
        if (needed[i] && !needed.mark_sources(net.element(net.middle, i))) return kNetSelection;

    KelN_NetExtension& more = *extension(net);
    KelN_U32Array &first = more.selected_inputs, &middle = more.selected_middle, &last = more.selected_outputs;
    if (!reserve(net, first, input_count, net.inputs.count) || !reserve(net, last, output_count, net.outputs.count) ||
        !reserve(net, middle, needed.count(), net.middle.count))
        return KELN_FAIL(kNetSelection, "Error: the image has no room for a selection of %u layers.", needed.count());
    KelN_Net_ResetSelection(net);
    const auto append = [&](KelN_U32Array& list, std::uint32_t layer) {
        if (!KelN_U32Array_Contains(net, list, layer)) KelN_U32Array_Insert(net, list, list.count, layer);
    };
    for (std::uint32_t i = 0; i < input_count; ++i) append(first, net.element(net.inputs, inputs[i]));
    for (std::uint32_t i = 0; i < net.middle.count; ++i)
        if (needed[i]) append(middle, net.element(net.middle, i));
    for (std::uint32_t i = 0; i < output_count; ++i) append(last, net.element(net.outputs, outputs[i]));
    net.flags |= kRunsSelection;
    return kNetOk;
}

} // namespace nyxe::engine
