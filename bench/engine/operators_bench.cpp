// Operators of the neural engine on one core, on feature maps and camera pictures of real sizes, against a plain copy
// of the larger side.
#include <cstdio>
#include <cstring>
#include <functional>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/engine.h"
#include "engine/layers/camera.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/resampling.h"
#include "engine/writer/net_writer.h"
#include "timing.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// One line of the table: a layer type, the forms of its tensors and a function that fills in its
// parameters. Cases that give no function keep the parameters as the writer made them.
struct Work {
    const char* name;
    Op type;
    std::vector<TensorForm> inputs;
    // May stay without a shape, as in the table in main; the result's size is read from the
    // created net, not from here.
    TensorForm output;
    std::function<void(KelN_Layer&)> set = [](KelN_Layer&) {};
};

// Nothing checks that Record is the one that belongs to the layer's type, so each case in the
// table must name the right one.
template <class Record> Record& as(KelN_Layer& layer) { return reinterpret_cast<Record&>(layer); }

// Builds a net of a single layer, runs it once as a whole, then times the operator alone by
// calling its environment class directly.
void measure(const Work& work) {
    NetWriter writer;
    std::vector<std::uint32_t> inputs;
    for (const TensorForm& form : work.inputs) inputs.push_back(writer.input(form));
    const std::uint32_t output = writer.tensor(work.output);
    const std::uint32_t layer = writer.layer(work.type, inputs, {&output, 1});
    // The parameters must be set before finish(), which turns what the writer holds into the
    // model's image.
    work.set(writer.parameters<KelN_Layer>(layer));
    writer.output(output);
    Model model = writer.finish();
    // The net works inside this block. It is declared before the net, as the image and the weights
    // are, and so outlives qubo_net_destroy below.
    std::vector<std::uint8_t> workspace(qubo_query_model(model.image.data(), kWorkspaceSize) + 16);
    KelN_Net* net = nullptr;
    // A case whose net can't be created prints no line, so a missing row in the table means a
    // refused model.
    if (qubo_create_net(&net, model.image.data(), static_cast<std::uint32_t>(model.image.size()), model.weights.data(),
                        static_cast<std::uint32_t>(model.weights.size()), workspace.data(),
                        static_cast<std::uint32_t>(workspace.size())) != kNetOk)
        return;
    // The net gets pointers to these bytes while the outer vector still grows. Growing moves the
    // inner vectors, but their bytes stay where they are.
    std::vector<std::vector<std::uint8_t>> buffers;
    for (const TensorForm& form : work.inputs) {
        // The form's extents multiplied, in bytes. For NV21, 1 x 2 x 3072 x 4096 x 1 gives
        // 25165824, more than the 18874368 bytes that such a picture fills, since its chroma has
        // half the rows.
        std::size_t bytes = element_size(form.type);
        for (const std::uint32_t extent : form.shape) bytes *= extent;
        // Every byte is 60. Four of them read as a 32-bit float make about 0.0115, an ordinary
        // number, so that float inputs hold no NaNs, infinities or denormals.
        buffers.emplace_back(bytes, 60);
        // Inputs are numbered in the order in which the writer took them, which is that of
        // work.inputs.
        qubo_set_input_data(net, static_cast<std::uint32_t>(buffers.size() - 1), buffers.back().data());
    }
    OperatorCall call{{*net, layer}};
    // Sized from the created net's tensor, because the form in the table may lack its shape.
    std::vector<std::uint8_t> result(tensor_bytes(call.output()));
    qubo_set_output_data(net, 0, result.data());
    // The only check that the operator works: the timed calls below don't look at any result.
    if (qubo_net_run(net, 0) != kNetOk) return;

    const KelN_OpEnvClass* environment = find_environment_class(call);
    const double taken = fastest([&] { environment->run(call); });
    // Whichever is larger of what it reads first and what it writes.
    const KelN_Tensor &in = call.input(), &out = call.output();
    // For a crop to 512 x 512 this is the camera picture, although only part of it is read. With
    // equal sizes it is the output.
    const KelN_Tensor& larger = tensor_bytes(in) > tensor_bytes(out) ? in : out;
    std::vector<std::uint8_t> copied(tensor_bytes(larger));
    const double copy =
        fastest([&] { std::memcpy(copied.data(), reinterpret_cast<const void*>(larger.bound), copied.size()); });
    // The last column is a ratio: 2.00 means that the operator takes twice as long as the copy.
    std::printf("%-44s %8.2f ms %6.2f x a copy\n", work.name, taken, taken / copy);
    qubo_net_destroy(net);
}

} // namespace
} // namespace nyxe::engine

int main() {
    using namespace nyxe::engine;
    // The extents are batch, channels, height, width and a last one that stays 1 here.
    const TensorForm maps{{1, 32, 512, 512, 1}}, quarter{{1, 32, 256, 256, 1}}, channels{{1, 32, 1, 1, 1}};
    const TensorForm bytes{{1, 32, 512, 512, 1}, kU8}, byte_output{.type = kU8};
    const TensorForm nv21{{1, 2, 3072, 4096, 1}, kU8, kNv21}, i420{{1, 2, 3072, 4096, 1}, kU8, kI420};
    // YUYV is one plane with two bytes to a pixel, so 4096 pixels make rows of 8192.
    const TensorForm yuyv{{1, 1, 3072, 8192, 1}, kU8, kYuyv}, rgb{{1, 3, 3072, 4096, 1}, kU8};
    const auto pool = [](std::uint32_t kernel, std::uint32_t stride, std::uint32_t method) {
        // Captures by value, because measure() calls this long after pool() has returned and its
        // arguments are gone.
        return [=](KelN_Layer& layer) {
            auto& p = as<KelN_PoolingLayer>(layer);
            p.kernel_h = p.kernel_w = kernel;
            p.stride_h = p.stride_w = stride;
            p.method = method;
        };
    };
    // Gives both inputs the same factor, so that they weigh alike in the sum.
    const auto multipliers = [](KelN_Layer& layer) {
        as<KelN_EltwiseLayer>(layer).multipliers[0] = as<KelN_EltwiseLayer>(layer).multipliers[1] = 1 << 21;
    };
    const Work all[] = {
        {"sum of two", Op::Eltwise, {maps, maps}, {}},
        {"sum of two and ReLU",
         Op::Eltwise,
         {maps, maps},
         {},
         [](KelN_Layer& layer) { as<KelN_EltwiseLayer>(layer).activation = 1; }},
        {"channels times their factors",
         Op::Eltwise,
         {maps, channels},
         {},
         [](KelN_Layer& layer) { as<KelN_EltwiseLayer>(layer).method = 0; }},
        {"sum of two, bytes", Op::Eltwise, {bytes, bytes}, byte_output, multipliers},
        {"ReLU", Op::ReLU, {maps}, {}},
        {"ReLU, bytes", Op::ReLU, {bytes}, {.type = kU8, .scale = 2}},
        {"sigmoid", Op::Sigmoid, {maps}, {}},
        {"hard-swish", Op::HardSwish, {maps}, {}},
        {"softmax over channels", Op::Softmax, {maps}, {}},
        {"concatenation", Op::Concat, {quarter, quarter}, {}},
        {"depth to space",
         Op::Depth2Space,
         {maps},
         {},
         [](KelN_Layer& layer) { as<KelN_Depth2SpaceLayer>(layer).block = 2; }},
        {"channels last", Op::Permute, {maps}, {}},
        {"maximum 2 x 2 / 2", Op::Pooling, {maps}, {}, pool(2, 2, kMaximum)},
        {"maximum 3 x 3 / 1", Op::Pooling, {maps}, {}, pool(3, 1, kMaximum)},
        {"average 3 x 3 / 2", Op::Pooling, {maps}, {}, pool(3, 2, kAverage)},
        {"average of planes",
         Op::Pooling,
         {maps},
         {},
         [](KelN_Layer& layer) {
             // Global pooling takes the whole plane, so no kernel or stride is set.
             as<KelN_PoolingLayer>(layer).global = 1;
             as<KelN_PoolingLayer>(layer).method = kAverage;
         }},
        {"bilinear to twice the size",
         Op::ResizeBilinear,
         {quarter},
         {},
         [](KelN_Layer& layer) {
             auto& p = as<KelN_ResizeBilinearLayer>(layer);
             p.half_pixels = 1;
             // Twice the 256 x 256 of the input, to match the nearest-neighbour case below.
             p.height = p.width = 512;
         }},
        {"nearest to twice the size", Op::UpSample, {quarter}, {}},
        {"NV21 of 12 megapixels to RGB", Op::NV21ToRGB, {nv21}, byte_output},
        {"I420 of 12 megapixels to RGB", Op::I420ToRGB, {i420}, byte_output},
        {"YUYV of 12 megapixels to RGB", Op::YUYVToRGB, {yuyv}, byte_output},
        {"RGB of 12 megapixels to NV21", Op::RGBToNV21, {rgb}, byte_output},
        {"NV21, a 3000 x 3000 crop to 512 x 512",
         Op::Crop_NV21ToRGB_Resize,
         {nv21},
         byte_output,
         [](KelN_Layer& layer) {
             auto& p = as<KelN_CropToRgbResizeLayer>(layer);
             // The crop ends at 3500 and 3040, just inside the picture of 4096 x 3072. Moving or
             // enlarging it may take it over the edge.
             p.crop = {500, 40, 3000, 3000};
             p.width = p.height = 512;
         }},
        {"NV21, the same turned by 30 degrees",
         Op::Crop_NV21ToRGB_Rotate_Resize,
         {nv21},
         byte_output,
         [](KelN_Layer& layer) {
             auto& p = as<KelN_CropRotateResizeLayer>(layer);
             // Smaller than the upright crop so that it still fits when turned: by 30 degrees, the
             // square spans 2200 x (0.866 + 0.5), about 3005, which is below the 3072 rows.
             p.crop_width = p.crop_height = 2200;
             p.width = p.height = 512;
             // The middle of the output, which goes with the middle of the picture, 2048 and 1536,
             // given next.
             p.output_x = p.output_y = 256;
             p.source_x = 2048;
             p.source_y = 1536;
             p.angle = 30;
             p.zoom = 1;
         }},
    };
    for (const Work& work : all) measure(work);
}
