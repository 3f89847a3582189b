/*
 * Builds a net inside one zeroed arena and turns it into two blobs, the model image and its
 * weights. Tensors and layers are allocated within the arena and refer to each other by offsets
 * from its start, while the bytes of constants wait in a map beside it. finish() then runs the
 * passes in a fixed order: shapes, the order of weights, the weights blob, environments, the
 * memory plan, and last the cut of the image to its size. A failure throws and leaves the net half
 * built.
 */
#include "engine/writer/net_writer.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "engine/core/memory.h"
#include "engine/core/net.h"
#include "engine/core/planner.h"
#include "engine/layers/convolution.h"
#include "engine/writer/weight_choice.h"

namespace nyxe::engine {
namespace {

constexpr std::uint32_t kSpare = 624;       // left free in the image, for what a run adds
constexpr std::uint32_t kWeightsStep = 128; // OpenCL cuts its constants out of one buffer at such steps
constexpr std::uint32_t kHeader = sizeof(KelN_Net) + sizeof(KelN_NetExtension);

// Never returns, so callers may use a pointer right after the check that calls this for null.
[[noreturn]] void fail(const std::string& text) { throw std::runtime_error(text); }

// Each byte is mixed in before the multiplication, so its place counts as well as its value. The
// last bit is set so that an identity is never 0.
std::uint64_t identity(std::span<const std::uint8_t> weights) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const std::uint8_t byte : weights) hash = (hash ^ byte) * 0x100000001b3;
    return hash | 1;
}

} // namespace

std::string layer_name(KelN_Net& net, std::uint32_t layer) {
    const KelN_LayerClass* record = find_layer_class(LayerCall{net, layer});
    return record != nullptr ? record->name : "unknown";
}

NetWriter::NetWriter(std::uint32_t runner, bool half, std::uint32_t room)
    : half_(half), arena_(std::make_unique<std::uint8_t[]>(room)), // zeros: equal nets give equal files
      net_(reinterpret_cast<KelN_Net*>(arena_.get())), weights_(sizeof(KelN_WeightsHeader)) {
    net_->image_size = room;
    net_->free_count = 1;
    net_->format_version = kFormatVersion;
    net_->build_number = kBuildNumber;
    net_->runner_type = runner;
    net_->flags = kHasExtension | kInputsChanged | kOutputsChanged | kSetupNeeded;
    extension(*net_)->level = 2;
    // At first one free range covers everything between the header and its own entry, which sits
    // at the very end of the image. Allocations are served from there.
    const std::uint32_t end = room - std::uint32_t{sizeof(KelN_Range)};
    net_->at<KelN_Range>(end) = {kHeader, end - kHeader};
    net_->device = qubo_find_device(runner);
    if (net_->device == nullptr) fail("there is no device for runner " + std::to_string(runner));
}

// An offset of 0 is how the allocators report failure. No object can have it, because the net's
// own header lies there.
std::uint32_t NetWriter::checked(std::uint32_t offset) const {
    if (offset == 0) fail("the network is too large for a model image, or has a layer that the engine lacks");
    return offset;
}

void NetWriter::append(KelN_U32Array& list, std::uint32_t value) {
    if (!KelN_U32Array_Insert(*net_, list, list.count, value)) checked(0);
}

// A single value is stored in the list itself, and more go to an array whose offset the list
// holds: {40} sets first to 40, {40, 96} sets it to the place of two numbers. The old array is
// freed before the values are read, so they must not lie in it.
void NetWriter::set_list(KelN_OffsetList& list, std::span<const std::uint32_t> values) {
    qubo_arena_free_array(*net_, list);
    if (!qubo_arena_alloc_array(*net_, list, static_cast<std::uint32_t>(values.size()))) checked(0);
    if (values.size() == 1)
        list.first = values[0];
    else if (!values.empty())
        std::copy(values.begin(), values.end(), &net_->at<std::uint32_t>(list.first));
}

// Does not enter the tensor in the net's list. tensor() does that for those between layers, while
// constants are reached through their layer alone.
std::uint32_t NetWriter::new_tensor(const TensorForm& form) {
    const std::uint32_t offset = checked(qubo_tensor_new(*net_));
    KelN_Tensor& tensor = tensor_at(offset);
    tensor.type = form.type;
    tensor.layout = form.layout;
    tensor.scale = form.scale;
    tensor.zero_point = form.zero_point;
    std::copy(form.shape.begin(), form.shape.end(), tensor.shape);
    return offset;
}

std::uint32_t NetWriter::tensor(const TensorForm& form) {
    const std::uint32_t offset = new_tensor(form);
    if (half_ && form.type == kF32) tensor_at(offset).type = kF16;
    append(net_->tensors, offset);
    return offset;
}

std::uint32_t NetWriter::layer(KelN_OpType type, std::span<const std::uint32_t> inputs,
                               std::span<const std::uint32_t> outputs) {
    const KelN_LayerClass* record = find_layer_class(type);
    if (record == nullptr) fail("no layer has the operator " + std::to_string(static_cast<std::uint32_t>(type)));
    const std::uint32_t offset = checked(qubo_object_new(*net_, kIdBit | record->id));
    set_list(net_->at<KelN_Layer>(offset).inputs, inputs);
    set_list(net_->at<KelN_Layer>(offset).outputs, outputs);
    // A tensor names one producer. If two layers were given the same output, the later one would
    // stand here.
    for (const std::uint32_t tensor : outputs) tensor_at(tensor).producer = offset;
    append(type == KelN_OpType::Input    ? net_->inputs
           : type == KelN_OpType::Output ? net_->outputs
                                         : net_->middle,
           offset);
    return offset;
}

std::uint32_t NetWriter::input(const TensorForm& form) {
    const std::uint32_t made = tensor(form);
    auto& io = parameters<KelN_IOLayer>(layer(KelN_OpType::Input, {}, {&made, 1}));
    // Takes the caller's type and not the tensor's: with half_, a kF32 input has a kF16 tensor,
    // but its layer still says kF32.
    io.type = form.type;
    io.layout = form.layout;
    io.scale = form.scale;
    io.zero_point = form.zero_point;
    std::copy(form.shape.begin(), form.shape.end(), io.shape);
    return made;
}

void NetWriter::output(std::uint32_t tensor) {
    auto& io = parameters<KelN_IOLayer>(layer(KelN_OpType::Output, {&tensor, 1}, {}));
    // The counterpart of input(): a tensor of halves is shown to callers as floats. The type is
    // read now, so later changes to the tensor do not reach this layer.
    io.type = tensor_at(tensor).type == kF16 ? std::uint32_t{kF32} : tensor_at(tensor).type;
    io.layout = tensor_at(tensor).layout;
}

std::uint32_t NetWriter::constant(std::uint32_t layer, const TensorForm& form, const void* data) {
    const std::uint32_t made = new_tensor(form);
    KelN_Tensor& tensor = tensor_at(made);
    std::vector<Half> halves;
    if (half_ && form.type == kF32) {
        const auto* values = static_cast<const float*>(data);
        // The count must be taken while the tensor still says kF32. Six floats are 24 bytes and
        // give 6 halves; with the type already changed, the size would be that of the halves.
        halves.assign(values, values + tensor_bytes(tensor) / sizeof(float));
        tensor.type = kF16;
        data = halves.data();
    }
    const auto* first = static_cast<const std::uint8_t*>(data);
    // The bytes are copied, so the caller may drop its data after the call.
    constants_[made].assign(first, first + tensor_bytes(tensor));

    KelN_OffsetList& list = net_->at<KelN_Layer>(layer).constants;
    // A copy is needed because set_list() frees the list's array before it reads the new values.
    std::vector<std::uint32_t> all;
    for (std::uint32_t i = 0; i < list.count; ++i) all.push_back(net_->element(list, i));
    all.push_back(made);
    set_list(list, all);
    return made;
}

void NetWriter::infer_shape(std::uint32_t layer) {
    const LayerCall call{*net_, layer};
    const KelN_LayerClass* record = find_layer_class(call);
    // A separate exception, so that a caller can tell an operator without a rule from inputs that
    // the rule refuses, and can find the layer by its offset.
    if (record->rules == nullptr)
        throw MissingOperator(std::string("the engine has no shape rule for ") + record->name, layer);
    if (const std::uint32_t result = record->rules->infer_shape(call); result != kNetOk)
        fail(std::string("a layer ") + record->name + " refuses its inputs: code " + std::to_string(result));
}

std::uint32_t NetWriter::output_of(std::uint32_t layer, std::uint32_t index) const {
    return net_->element(net_->at<KelN_Layer>(layer).outputs, index);
}

// Weights in plain order get the one that the processor is fastest with.
void NetWriter::arrange_weights() {
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        const std::uint32_t order = fastest_order(call);
        if (order == kPlanar) return kNetOk;
        KelN_Tensor& tensor = call.constant(0);
        std::vector<std::uint8_t>& weights = constants_[net_->offset_of(&tensor)];
        weights = arrange(call, order, weights);
        tensor.layout = order;
        // Packing may change the number of elements, so the shape now gives just their count: 4096
        // bytes of kF32 become {1024, 1, 1, 1, 1}.
        const auto count = static_cast<std::uint32_t>(weights.size() / element_size(tensor.type));
        std::copy_n(Shape{count, 1, 1, 1, 1}.begin(), 5, tensor.shape);
        return kNetOk;
    });
}

void NetWriter::write_constants() {
    for (auto& [offset, bytes] : constants_) {
        // Rounds the start up to a step: a size of 130 becomes 256, and 256 stays. The bytes added
        // are zeros.
        weights_.resize((weights_.size() + kWeightsStep - 1) / kWeightsStep * kWeightsStep);
        if (weights_.size() + bytes.size() > INT32_MAX) fail("the weights exceed two gigabytes");
        // The 8 agrees with the VPU's runner, which takes the weights to begin 8 bytes after
        // net.weights. A constant at 256 in the blob gets block 264.
        tensor_at(offset).block = static_cast<std::uint32_t>(weights_.size()) + 8;
        weights_.insert(weights_.end(), bytes.begin(), bytes.end());
        bytes = {};
    }
}

// Cached convolutions work in one tensor that is there all the time.
void NetWriter::add_shared_scratch() {
    // Has to follow arrange_weights(), because the layouts set there tell which convolutions share
    // the tensor.
    const std::uint64_t bytes = shared_scratch(*net_);
    if (bytes == 0) return;
    if (bytes > INT32_MAX) fail("a convolution of the network is too large");
    const std::uint32_t made = tensor({{1, 1, 1, static_cast<std::uint32_t>((bytes + 3) / 4), 1}});
    tensor_at(made).storage_kind = 1;
    extension(*net_)->scratch = made;
}

// The GPU has the same numbers for all convolutions.
void NetWriter::renumber_borders() {
    // Indexed by the number that the processor reads; a number beyond the table stays as it is.
    // This may run only once per net, since a second pass would translate translated numbers.
    constexpr std::uint32_t kOnGpu[] = {kBorderConstant, kBorderReplicate, kBorderReflect, kBorderSymmetric};
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        if (find_layer_class(call)->type != KelN_OpType::Conv3D) return kNetOk;
        std::uint32_t& border = call.layer<KelN_Conv3DLayer>().border_type;
        if (border < std::size(kOnGpu)) border = kOnGpu[border];
        return kNetOk;
    });
}

void NetWriter::create_environments() {
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        if (net_->device->operations->create_environment(*net_->device, *net_, call.offset) != kNetOk)
            throw MissingOperator("the engine has no operator for the layer " + layer_name(*net_, call.offset),
                                  call.offset);
        // Writes into the layer's environment, so it must come after the call that creates it.
        name_factors(call);
        return kNetOk;
    });
}

std::uint32_t NetWriter::plan_block(std::uint64_t bytes) {
    // Sizes arrive in 64 bits so that one too large is caught here, before the cast could shorten
    // it.
    if (bytes > INT32_MAX) fail("a tensor of the network exceeds two gigabytes");
    return checked(KelN_MemPlanner_PlanBlock(*net_, net_->planner, static_cast<std::uint32_t>(bytes)));
}

// Scratch memory is taken while the layer's tensors are there and free again for the next layer.
void NetWriter::plan_scratch(const LayerCall& call) {
    const KelN_OpEnvClass* environment = find_environment_class(call);
    const std::uint64_t bytes = environment->scratch_bytes != nullptr ? environment->scratch_bytes(call) : 0;
    if (bytes == 0) return;
    // The environment keeps the place of its scratch memory in word 1 and its size in a word that
    // its class names.
    std::uint32_t* words = &net_->at<std::uint32_t>(call.layer().environment);
    words[1] = plan_block(bytes);
    words[environment->scratch_size_word] = static_cast<std::uint32_t>(bytes);
    KelN_MemPlanner_FreeBlock(*net_, net_->planner, words[1], static_cast<std::uint32_t>(bytes));
}

// Tensors lie in the GPU's memory, and this engine needs no workspace there. Others of the format keep a handle in it
// and, from byte 128 on, three lists of layers for the selection of inputs and outputs.
void NetWriter::plan_gpu_workspace() {
    const std::uint32_t layers = net_->inputs.count + net_->middle.count + net_->outputs.count;
    // Each list has 4 bytes per layer, rounded up to 128. With 40 layers, 160 bytes become 256,
    // and the workspace is 128 + 3 * 256 = 896 bytes.
    net_->workspace_size = 128 + 3 * ((layers * 4 + 127) / 128 * 128);
    if (!KelN_FreeList_Init(*net_, net_->workspace_list, 8, 0xC0000000)) checked(0);
}

void NetWriter::plan_memory() {
    net_->device->operations->create_planner(*net_->device, *net_, &net_->planner);
    checked(net_->planner);
    if (net_->runner_type == kRunnerOpenCl) return plan_gpu_workspace();
    std::map<std::uint32_t, std::uint32_t> last_user; // by tensor
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        // Later layers overwrite the entry: a tensor written by layer A and read by B and then C
        // ends with C. An output that no layer reads keeps its producer, so its block is still
        // given back.
        for (std::uint32_t i = 0; i < call.outputs(); ++i) last_user[net_->offset_of(&call.output(i))] = call.offset;
        for (std::uint32_t i = 0; i < call.inputs(); ++i) last_user[net_->offset_of(&call.input(i))] = call.offset;
        return kNetOk;
    });
    std::map<std::uint32_t, std::uint32_t> places;
    const auto place = [&](std::uint32_t offset) {
        KelN_Tensor& tensor = tensor_at(offset);
        const std::uint64_t bytes = tensor_bytes(tensor);
        places[offset] = plan_block(bytes);
        tensor.capacity = static_cast<std::uint32_t>(bytes);
        if (!KelN_MemPlanner_PlaceTensor(*net_, net_->planner, offset, places[offset])) checked(0);
    };
    // Placed before all others and absent from last_user as no layer lists it, so its block is not
    // given back during the plan.
    if (const std::uint32_t scratch = extension(*net_)->scratch; scratch != 0) place(scratch);
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        // Outputs and scratch get their blocks before the layer's inputs are given back, so they
        // cannot land on memory that the layer still reads.
        for (std::uint32_t i = 0; i < call.outputs(); ++i) place(net_->offset_of(&call.output(i)));
        plan_scratch(call);
        for (const auto& [tensor, user] : last_user)
            if (user == call.offset && places[tensor] != 0)
                KelN_MemPlanner_FreeBlock(*net_, net_->planner, places[tensor], tensor_at(tensor).capacity);
        return kNetOk;
    });
    if (!KelN_MemPlanner_Finalize(*net_, net_->planner)) checked(0);
    net_->workspace_size = net_->at<KelN_MemPlanner>(net_->planner).total;
    if (!KelN_FreeList_Init(*net_, net_->workspace_list, 8, 0xC0000000)) checked(0);
}

// The order matters. Shapes come first, since the choice of a weight order reads channel counts
// and the plan reads tensor sizes. Weights are rearranged before they are written out, and
// environments exist before the plan stores scratch places in them.
Model NetWriter::finish() {
    for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
        infer_shape(call.offset);
        return kNetOk;
    });
    if (net_->runner_type == kRunnerCpu) {
        arrange_weights();
        add_shared_scratch();
    }
    if (net_->runner_type == kRunnerOpenCl) renumber_borders();
    write_constants();
    create_environments();
    plan_memory();

    weights_.resize((weights_.size() + kWeightsStep - 1) / kWeightsStep * kWeightsStep);
    net_->weights_size = static_cast<std::uint32_t>(weights_.size());
    // Taken while the header is still zeros, so the identity depends on the constants and their
    // padding, not on the versions written below.
    net_->model_id = identity(weights_);
    // The pointer means something in this process only and must not get into the image.
    net_->device = nullptr;
    // Taken after the last resize, which may move the vector's memory and would leave an earlier
    // reference dangling.
    auto& header = *reinterpret_cast<KelN_WeightsHeader*>(weights_.data());
    header.format_version = kFormatVersion;
    header.build_number = kBuildNumber;
    header.model_id = net_->model_id;

    // What follows the last object is cut off, but for some spare room and the empty range at the end.
    const std::uint32_t ranges = net_->image_size - net_->free_count * std::uint32_t{sizeof(KelN_Range)};
    net_->first_free = net_->at<KelN_Range>(ranges).offset;
    // Four bytes for each middle layer, rounded up to a multiple of 8: five layers get 24.
    const std::uint32_t selections = (net_->middle.count + 1) / 2 * 8;
    net_->image_size = net_->first_free + kSpare + selections + std::uint32_t{sizeof(KelN_Range)};
    net_->free_count = 1;
    // Clears what freed objects left behind, which would otherwise make files of equal nets
    // differ.
    std::memset(&net_->at<std::uint8_t>(net_->first_free), 0, net_->image_size - net_->first_free);
    Model model{{arena_.get(), arena_.get() + net_->image_size}, std::move(weights_)};
    // net_ points into the arena, so no other method may be called from here on.
    arena_.reset();
    return model;
}

} // namespace nyxe::engine
