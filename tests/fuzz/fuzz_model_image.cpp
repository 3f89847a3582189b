// Model images may come from files. The input chooses an operator's net and overwrites words of its image.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "engine/core/net.h"
#include "engine/engine.h"
#include "engine/every_operator.h"

namespace {

using namespace nyxe;
using namespace nyxe::engine;

// As floats this is 16 MiB a buffer.
constexpr std::size_t kLargest = 1 << 22; // elements of an input or output

// One change to an image: which 32-bit word, and its four new bytes.
struct Patch {
    std::uint16_t word;
    std::uint8_t value[4];
};
// Without padding, the input can be cut into pieces of 6 bytes, each a whole patch.
static_assert(sizeof(Patch) == 6);

std::size_t elements(const std::uint32_t* shape) {
    std::size_t all = 1;
    // Capped at every step, so the product cannot overflow: at most (2^22 + 1) * 2^32. A later 0
    // still makes it 0.
    for (int i = 0; i < 5; ++i) all = std::min(all * shape[i], kLargest + 1);
    return all;
}

// The buffers of a careful caller: as large as the net says its inputs and outputs are.
void run(KelN_Net& net) {
    // Eight buffers of the largest size are 128 MiB.
    if (net.inputs.count + net.outputs.count > 8) return;
    std::vector<std::vector<std::uint8_t>> buffers;
    const auto give = [&](const LayerCall& call) -> std::uint32_t {
        auto& io = call.layer<KelN_IOLayer>();
        // A patch may have changed layout, type or alignment. They are set here because the
        // buffer's size below counts on plain floats without padding.
        io.layout = kPlanar;
        io.type = kF32;
        std::fill_n(io.alignment, 4, 1);
        if (elements(io.shape) > kLargest) return kNetTooSmall;
        // The address stays good when buffers grows, since moving a vector keeps its storage.
        io.data = buffers.emplace_back(elements(io.shape) * sizeof(float)).data();
        return kNetOk;
    };
    // The order matters: output shapes follow from the inputs by the reshape, so output buffers
    // can be measured only after it.
    if (for_layers(net, {&net.inputs}, give) != kNetOk || KelN_Net_ReshapeIfDirty(net) != kNetOk ||
        for_layers(net, {&net.outputs}, give) != kNetOk)
        return;
    qubo_net_run(&net, 0);
    // Once more, on the state that the first run left behind.
    qubo_net_run(&net, 0);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Built once for the whole process; each input patches a copy.
    static const std::vector<Model> models = testing::every_operator();
    if (size < 2) return 0;
    std::uint16_t choice;
    std::memcpy(&choice, data, sizeof choice);
    const Model& model = models[choice % models.size()];
    // Words of 64 bits give the image an alignment of 8 bytes, which a vector of bytes does not
    // promise.
    std::vector<std::uint64_t> image((model.image.size() + 7) / 8);
    std::memcpy(image.data(), model.image.data(), model.image.size());
    for (std::size_t place = sizeof choice; place + sizeof(Patch) <= size; place += sizeof(Patch)) {
        Patch patch;
        std::memcpy(&patch, data + place, sizeof patch);
        // The remainder keeps every patch inside the image, so no input is wasted on a place
        // behind it.
        const std::size_t word = patch.word % (model.image.size() / 4);
        std::memcpy(reinterpret_cast<std::uint8_t*>(image.data()) + word * 4, patch.value, sizeof patch.value);
    }
    std::vector<std::uint8_t> weights = model.weights;
    const std::uint32_t wanted = qubo_query_model(image.data(), kWorkspaceSize);
    // A patched image may ask for gigabytes. It gets 1 MiB and 15 bytes at most, so creating the
    // net also has to cope with less than it asked for.
    std::vector<std::uint8_t> workspace(std::min<std::uint32_t>(wanted, 1 << 20) + 15);
    KelN_Net* net = nullptr;
    if (qubo_create_net(&net, image.data(), static_cast<std::uint32_t>(model.image.size()), weights.data(),
                        static_cast<std::uint32_t>(weights.size()), workspace.data(),
                        static_cast<std::uint32_t>(workspace.size())) != kNetOk)
        return 0;
    run(*net);
    qubo_net_destroy(net);
    return 0;
}
