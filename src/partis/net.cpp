/*
 * Loads a network and runs it, on the GPU where a version for it exists and on the processor
 * otherwise. Loading copies the parts, sized by what the model's header says, and passes them to
 * net_. Running turns interleaved bytes into the form the network takes, binds all buffers, and
 * brings 8-bit results back to floats. Load must succeed before Run; when a GPU run fails, the
 * network is built anew for the processor and stays there.
 */
#include "partis/net.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <string>

#include "base/convert.h"
#include "partis/memory.h"

namespace nyxe::partis {

using namespace engine;

namespace {

constexpr std::int32_t kFileMissing = -1;
constexpr std::int32_t kFileUnreadable = -3;

constexpr std::uint32_t kTight[] = {1, 1, 1, 1};

void bind_input(KelN_Net* net, std::uint32_t index, const void* data, std::uint32_t type, std::uint32_t layout) {
    qubo_set_input_shape4d(net, index, kTight);
    qubo_set_input_data(net, index, data);
    qubo_set_input_data_type(net, index, type);
    qubo_set_input_layout(net, index, layout);
}

void bind_output(KelN_Net* net, std::uint32_t index, void* data, std::uint32_t type) {
    qubo_set_output_shape4d(net, index, kTight);
    qubo_set_output_data(net, index, data);
    qubo_set_output_data_type(net, index, type);
    qubo_set_output_layout(net, index, kPlanar);
}

// Interleaved bytes into planes.
template <class T, class Convert>
Buffer<T> planes(const PARTIS_TensorDesc& tensor, const std::uint8_t* bytes, Convert&& convert) {
    Buffer<T> out = take<T>(tensor.size(), nullptr);
    const std::size_t pixels = tensor.pixels();
    for (std::uint32_t channel = 0; channel < tensor.channels; ++channel) {
        // A byte has only 256 values, so each channel converts them once and then looks them up,
        // instead of doing the arithmetic for every pixel.
        T values[256];
        for (int byte = 0; byte < 256; ++byte)
            values[byte] = convert((static_cast<float>(byte) - tensor.mean[channel]) / tensor.scale[channel]);
        T* plane = out.data() + channel * pixels;
        // With 3 channels, channel 1 of pixel 2 is read from byte 7 and lands at place 2 of the
        // second plane.
        for (std::size_t i = 0; i < pixels; ++i) plane[i] = values[bytes[i * tensor.channels + channel]];
    }
    return out;
}

} // namespace

// The first `size` bytes. A part that is shorter belongs to another network.
std::int32_t PARTIS_Net::Copy(const Part& part, std::uint32_t size, Buffer<std::uint8_t>& copy) const {
    copy = take<std::uint8_t>(size, memory_manager_);
    // A file name takes precedence over memory. Memory longer than asked for is accepted, and only
    // its start is copied.
    if (part.file == nullptr) {
        if (part.memory.size() < size) return KEL_NYXE_ERR_INVALID_PARAM;
        std::copy_n(part.memory.data(), size, copy.data());
        return 0;
    }
    const std::string path = std::string("data/") + part.file;
    // The file closes on every way out, a short read included.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
    if (!file) return kFileMissing;
    // A file with fewer bytes than asked for counts as unreadable, while memory that is too short
    // is an invalid parameter.
    return std::fread(copy.data(), 1, size, file.get()) == size ? 0 : kFileUnreadable;
}

// The sizes of all parts come from the model's own header, so its first bytes are copied alone and
// questioned before the rest. After a failed step no later copy is tried, and the first error is
// returned.
std::int32_t PARTIS_Net::Create(const Part& model, const Part& weights) {
    Buffer<std::uint8_t> header, model_copy, weights_copy, workspace;
    std::int32_t result = Copy(model, qubo_get_context_size(), header);
    if (result == 0) result = Copy(model, qubo_query_model(header.data(), kImageSize), model_copy);
    if (result == 0) result = Copy(weights, qubo_query_model(header.data(), kWeightsSize), weights_copy);
    if (result != 0) return result;
    const std::uint32_t workspace_size = qubo_query_model(header.data(), kWorkspaceSize);
    // A network that needs no workspace gets an empty buffer.
    if (workspace_size != 0) workspace = take<std::uint8_t>(workspace_size, memory_manager_);
    return static_cast<std::int32_t>(net_.create(std::move(model_copy), std::move(weights_copy), std::move(workspace)));
}

// Each part must have a source, either memory or a file. The check comes first so that a
// description without one fails before anything is allocated.
std::int32_t PARTIS_Net::CreateOnProcessor() {
    const PARTIS_NetDesc& from = description_;
    if (from.model.empty() && from.modelFile == nullptr) return KEL_NYXE_ERR_INVALID_PARAM;
    if (from.weights.empty() && from.weightsFile == nullptr) return KEL_NYXE_ERR_INVALID_PARAM;
    return Create({from.model, from.modelFile}, {from.weights, from.weightsFile});
}

std::int32_t PARTIS_Net::Load() {
    // The reason for a GPU failure is not passed on; the caller sees only how the processor fared.
    onGpu_ = !description_.gpuModel.empty() && Create({description_.gpuModel}, {description_.gpuWeights}) == 0;
    if (onGpu_) return 0;
    // Clears whatever a failed attempt left in net_ before the next one.
    Release();
    return CreateOnProcessor();
}

std::int32_t PARTIS_Net::Run(std::span<const std::uint8_t* const> inputs, std::span<float* const> outputs) {
    const std::int32_t result = RunOnce(inputs, outputs);
    // Reads the flag and clears it in one step, so a failure is retried once at most and later
    // runs stay on the processor. A failure there is returned as it is.
    if (result == 0 || !std::exchange(onGpu_, false)) return result;
    // A GPU can fail at any time.
    Release();
    const std::int32_t created = CreateOnProcessor();
    return created != 0 ? created : RunOnce(inputs, outputs);
}

std::int32_t PARTIS_Net::RunOnce(std::span<const std::uint8_t* const> inputs, std::span<float* const> outputs) {
    // Without a loaded network there is nothing to run. More buffers than the network has are
    // allowed, and the extra ones are ignored.
    if (!net_ || inputs.size() < this->inputs().size() || outputs.size() < this->outputs().size())
        return KEL_NYXE_ERR_INVALID_PARAM;
    // Converted inputs are kept out here because the network reads them only when it runs, after
    // the loop has ended.
    std::vector<Buffer<float>> floats;
    std::vector<Buffer<std::uint8_t>> bytes;
    for (std::uint32_t i = 0; i < this->inputs().size(); ++i) {
        const PARTIS_TensorDesc& tensor = this->inputs()[i];
        if (tensor.rawInput) {
            // Raw input is bound straight from the caller's bytes, so it stays interleaved while
            // converted input lies in planes.
            bind_input(net_.get(), i, inputs[i], kU8, kInterleaved);
        } else if (description_.quantized) {
            const auto quantize = [&](float value) {
                // Rounds to the nearest whole number, halves downward: with zeroPoint 0 and
                // quantScale 0.5, a value of 1.25 becomes 2.5 and then 2, while 1.3 becomes 3.
                return truncate<std::uint8_t>(std::ceil(tensor.zeroPoint + value / tensor.quantScale - 0.5));
            };
            bytes.push_back(planes<std::uint8_t>(tensor, inputs[i], quantize));
            bind_input(net_.get(), i, bytes.back().data(), kU8, kPlanar);
        } else {
            floats.push_back(planes<float>(tensor, inputs[i], [](float value) { return value; }));
            bind_input(net_.get(), i, floats.back().data(), kF32, kPlanar);
        }
    }
    std::vector<Buffer<std::uint8_t>> results;
    for (std::uint32_t i = 0; i < this->outputs().size(); ++i) {
        if (description_.quantized) {
            // All outputs are quantized or none is, so results[i] belongs to output i.
            results.push_back(take<std::uint8_t>(this->outputs()[i].size(), nullptr));
            bind_output(net_.get(), i, results[i].data(), kU8);
        } else {
            // The network writes floats directly into the caller's buffer; nothing is left to
            // convert, and the last loop finds results empty.
            bind_output(net_.get(), i, outputs[i], kF32);
        }
    }
    const std::uint32_t result = qubo_net_run(net_.get(), 0);
    if (result != kNetOk) return static_cast<std::int32_t>(result);
    for (std::size_t i = 0; i < results.size(); ++i) {
        const PARTIS_TensorDesc& tensor = this->outputs()[i];
        std::transform(results[i].begin(), results[i].end(), outputs[i], [&](std::uint8_t byte) {
            // The reverse of what inputs go through: with zeroPoint 10 and quantScale 0.5, byte 14
            // becomes 2.
            return static_cast<float>((byte - tensor.zeroPoint) * tensor.quantScale);
        });
    }
    return 0;
}

std::int32_t PARTIS_Net::Release() { return static_cast<std::int32_t>(net_.release()); }

} // namespace nyxe::partis
