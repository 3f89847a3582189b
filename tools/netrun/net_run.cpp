/*
 * Runs a packed net through the engine and converts between arrays of doubles and the engine's
 * buffers on both sides. The constructor creates the net from copies of the image and weights.
 * After that, set_input fills a buffer and hands it to the engine, run() or measure() prepares the
 * outputs and computes, and output() turns the results of run() back into an array. Inputs
 * therefore have to be set before a run, and output() needs a run before it. The buffers are
 * members because the engine is given pointers into them.
 */
#include "netrun/net_run.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "engine/core/net.h"

namespace nyxe::tools {

using namespace engine;

namespace {

// The engine converts between bytes and its own types. Every other type goes through 32-bit floats.
std::uint32_t buffer_type(int type) { return type == onnx::TensorProto::UINT8 ? kU8 : kF32; }

void check(std::uint32_t result, const char* what) {
    if (result != kNetOk)
        throw std::runtime_error(std::string(what) + " failed with code " + std::to_string(result) +
                                 "; with NYXE_LOG=1 the engine says why");
}

// What the output's type can hold.
double fit(double value, int type) {
    // Any value but 0 becomes 1.
    if (type == onnx::TensorProto::BOOL) return value != 0;
    const bool whole = type == onnx::TensorProto::INT64 || type == onnx::TensorProto::INT32;
    if (whole && std::abs(value) > kMostWhole)
        throw std::runtime_error("an output has larger whole numbers than the net can compute exactly");
    // Results may come from 32-bit floats, so that a whole number can arrive as 2.9999998 and has
    // to become 3.
    if (whole) return std::nearbyint(value);
    return value;
}

// Images may ask for room between rows; elements come and go without any.
constexpr std::uint32_t kTight[] = {1, 1, 1, 1};

// Extents of 1, 3, 224, 224 and 1 in 32-bit floats make 602112 bytes.
std::size_t buffer_size(const std::uint32_t* shape, std::uint32_t type) {
    std::uint64_t bytes = element_size(type);
    for (int axis = 0; axis < 5; ++axis) bytes = size_product(bytes, shape[axis]);
    if (bytes > INT32_MAX) throw std::runtime_error("the net has an output of more than two gigabytes");
    return bytes;
}

// Files may be cut short, or belong to different nets.
std::size_t workspace_size(const PackedNet& net) {
    const std::vector<std::uint8_t>& image = net.model.image;
    // The header is read through a cast below, so the image must be long enough before its counts
    // are looked at.
    if (image.size() < qubo_get_context_size()) throw std::runtime_error("the model image has no header");
    const auto& header = *reinterpret_cast<const KelN_Net*>(image.data());
    if (header.inputs.count != net.inputs.size() || header.outputs.count != net.outputs.size())
        throw std::runtime_error("the model image has other inputs and outputs than its description");
    return header.workspace_size + std::size_t{15};
}

} // namespace

// packed_ is a reference, so the caller's PackedNet has to outlive this object. workspace_size()
// runs among the initialisers and so rejects a short image, or one that does not match its
// description, before the engine gets it.
NetRun::NetRun(const PackedNet& net)
    : packed_(net), image_(net.model.image), weights_(net.model.weights), workspace_(workspace_size(net)),
      inputs_(net.inputs.size()), outputs_(net.outputs.size()) {
    if (!workspace_) throw std::runtime_error("the net asks for too much memory");
    const auto size = [](const auto& bytes) { return static_cast<std::uint32_t>(bytes.size()); };
    check(qubo_create_net(&net_, image_.data(), size(image_), weights_.data(), size(weights_), workspace_.data(),
                          size(workspace_)),
          "creating the net");
}

NetRun::~NetRun() {
    if (net_ != nullptr) qubo_net_destroy(net_);
}

const KelN_IOLayer& NetRun::input_layer(std::size_t index) const {
    return net_->at<KelN_IOLayer>(KelN_Net_FindInput(*net_, static_cast<std::uint32_t>(index)));
}

namespace {

// Turns a null tensor into an exception, so that the callers can return references.
const KelN_Tensor& there(const KelN_Tensor* tensor) {
    if (tensor == nullptr) throw std::runtime_error("an input or output of the net has no tensor");
    return *tensor;
}

} // namespace

const KelN_Tensor& NetRun::input_tensor(std::size_t index) const {
    return there(KelN_Net_GetInputTensor(*net_, KelN_Net_FindInput(*net_, static_cast<std::uint32_t>(index))));
}

const KelN_Tensor& NetRun::output_tensor(std::size_t index) const {
    return there(KelN_Net_GetOutputTensor(*net_, KelN_Net_FindOutput(*net_, static_cast<std::uint32_t>(index))));
}

void NetRun::set_input(std::size_t index, const Array& array) {
    const auto place = static_cast<std::uint32_t>(index);
    // at() throws for an index that the net lacks, before the engine is asked about it.
    Buffer& buffer = inputs_.at(index);
    const KelN_IOLayer& io = input_layer(index);
    const bool bytes = input_tensor(index).type == kU8;
    // A net whose input tensor is in bytes gets bytes whatever the array holds; otherwise the type
    // of the array decides.
    buffer.type = bytes ? std::uint32_t{kU8} : buffer_type(array.type);
    buffer.bytes.resize(array.values.size() * element_size(buffer.type));
    if (buffer.type == kU8)
        std::transform(array.values.begin(), array.values.end(), buffer.bytes.begin(), [&](double value) {
            // With a scale of 0.5 and a zero point of 10, 3 becomes 6 + 10 = 16. If the net's
            // tensor is not in bytes, the value is just clamped and loses its fraction.
            if (bytes) value = std::nearbyint(value / io.scale) + io.zero_point;
            return static_cast<std::uint8_t>(std::clamp(value, 0., 255.));
        });
    else
        std::memcpy(buffer.bytes.data(), array.floats().data(), buffer.bytes.size());
    const TensorForm form = form_of(array.dims);
    qubo_set_input_shape5d(net_, place, form.shape.data());
    qubo_set_input_shape4d(net_, place, kTight);
    qubo_set_input_layout(net_, place, form.layout);
    qubo_set_input_data_type(net_, place, buffer.type);
    // The resize above may have moved the bytes, so the pointer is given anew on each call.
    qubo_set_input_data(net_, place, buffer.bytes.data());
}

void NetRun::prepare_outputs() {
    // Repeated before each run, because set_input may have changed the shapes that the outputs
    // depend on. The buffer is handed over last: its size needs the inferred shape, and resizing
    // may move it.
    for (std::size_t i = 0; i < outputs_.size(); ++i) {
        const auto place = static_cast<std::uint32_t>(i);
        outputs_[i].type = output_tensor(i).type == kU8 ? std::uint32_t{kU8} : buffer_type(packed_.outputs[i].type);
        qubo_set_output_data_type(net_, place, outputs_[i].type);
        qubo_set_output_shape4d(net_, place, kTight);
        qubo_set_output_layout(net_, place, form_of(packed_.outputs[i].dims).layout);
        // Asking for the shape infers it from that of the inputs.
        net_->runner->get_output_shape(*net_, place, nullptr, 0);
        const std::uint32_t* shape = net_->at<KelN_IOLayer>(net_->element(net_->outputs, place)).shape;
        outputs_[i].bytes.resize(buffer_size(shape, outputs_[i].type));
        qubo_set_output_data(net_, place, outputs_[i].bytes.data());
    }
}

double NetRun::run() {
    prepare_outputs();
    // The clock starts here so that preparing the outputs does not count.
    const auto start = std::chrono::steady_clock::now();
    check(qubo_net_run(net_, 0), "running the net");
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void NetRun::measure(std::vector<Range>& ranges) {
    prepare_outputs();
    // Ranges from an earlier call stay and are widened further, while new ones begin as 0 to 0 and
    // so contain 0. The vector gets its size first because by_offset keeps pointers into it.
    ranges.resize(net_->tensors.count);
    std::map<std::uint32_t, Range*> by_offset;
    for (std::uint32_t i = 0; i < net_->tensors.count; ++i) by_offset[net_->element(net_->tensors, i)] = &ranges[i];
    // The layers are run one by one below and not by qubo_net_run, so changed shapes have to be
    // dealt with here.
    check(KelN_Net_ReshapeIfDirty(*net_), "setting the net up");
    const auto result = for_all_layers(*net_, [&](const LayerCall& call) {
        const std::uint32_t code = run_on_cpu(call);
        // The outputs of a layer that failed are not measured; its code is passed on.
        for (std::uint32_t i = 0; code == kNetOk && i < call.outputs(); ++i) {
            Range& range = *by_offset.at(net_->offset_of(&call.output(i)));
            const auto data = view<const float>(call.output(i));
            for (std::size_t n = 0; n < data.batches; ++n)
                for (std::size_t c = 0; c < data.channels; ++c)
                    for (std::size_t d = 0; d < data.depth; ++d)
                        for (std::size_t h = 0; h < data.height; ++h) {
                            const float* row = data.row(n, c, h, d);
                            const auto [low, high] = std::minmax_element(row, row + data.width);
                            range = {std::min(range.low, *low), std::max(range.high, *high)};
                        }
        }
        return code;
    });
    check(result, "running the net");
}

Array NetRun::output(std::size_t index) const {
    const Port& port = packed_.outputs.at(index);
    const Buffer& buffer = outputs_[index];
    const std::uint32_t* shape =
        net_->at<KelN_IOLayer>(net_->element(net_->outputs, static_cast<std::uint32_t>(index))).shape;
    // The order N, C, D, H, W that ONNX has for five dimensions.
    const std::uint32_t deep[] = {shape[kN], shape[kC], shape[kD], shape[kH], shape[kW]};
    const std::size_t rank = port.dims.size();
    Array array{Dims(rank), port.type, std::vector<double>(buffer.bytes.size() / element_size(buffer.type))};
    // Lower ranks stand at the end of the first four extents: rank 2 reads shape[2] and shape[3].
    for (std::size_t i = 0; i < rank; ++i) array.dims[i] = rank == 5 ? deep[i] : shape[4 - rank + i];
    const KelN_Tensor& tensor = output_tensor(index);
    const bool quantised = tensor.type == kU8 && port.type != onnx::TensorProto::UINT8;
    for (std::size_t i = 0; i < array.values.size(); ++i) {
        float value;
        // The way back from a quantised byte: with a scale of 0.5 and a zero point of 10, 16 gives
        // 0.5 * 6 = 3. Floats are taken out by memcpy because the buffer is a vector of bytes.
        if (buffer.type == kU8)
            value = quantised ? tensor.scale * static_cast<float>(buffer.bytes[i] - tensor.zero_point)
                              : static_cast<float>(buffer.bytes[i]);
        else
            std::memcpy(&value, buffer.bytes.data() + i * sizeof value, sizeof value);
        array.values[i] = fit(value, port.type);
    }
    return array;
}

std::size_t NetRun::memory() const { return image_.size() + weights_.size() + workspace_.size(); }

} // namespace nyxe::tools
