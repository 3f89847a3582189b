#include <cmath>
#include <vector>

#include "engine/layers/camera.h"
#include "engine/layers/statistics.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// Two rows of a picture share their chroma.
ocl::WorkSize row_pairs(const OperatorCall& call, const KelN_Tensor& colours) {
    ocl::WorkSize size = items(call, colours, 2);
    size.z = number(colours.shape[kN]);
    return size;
}

ColourOrder order_of(const OperatorCall& call, const KelN_Tensor& picture) {
    return {int{call.layer<KelN_ColorConvertLayer>().chlorder == kBgr}, int{picture.layout == kNv12}};
}

// The sizes of prior boxes: in images of the long form constants, else the layer keeps them itself.
struct PriorSizes {
    std::vector<float> smallest, largest, ratios;

    explicit PriorSizes(const OperatorCall& call) {
        std::vector<float>* const lists[] = {&smallest, &largest, &ratios};
        if (has_long_form(call.net) && call.constants() > 0) {
            for (std::uint32_t i = 0; i < std::min(call.constants(), 3u); ++i) *lists[i] = constant_values(call, i);
            return;
        }
        const auto& layer = call.layer<KelN_PriorBoxLayer>();
        const auto take = [](const float* values, std::uint32_t count) {
            return std::vector<float>(values, values + std::min(count, KelN_PriorBoxLayer::kSizes));
        };
        smallest = take(layer.minimum_sizes, layer.minimum_count);
        largest = take(layer.maximum_sizes, layer.maximum_count);
        ratios = take(layer.aspect_ratios, layer.aspect_count);
    }

    // For each place of the feature map.
    std::size_t boxes() const {
        const auto stretched = [](float ratio) { return std::abs(ratio - 1) >= 1e-6; };
        return smallest.size() * (1 + !largest.empty() +
                                  static_cast<std::size_t>(std::count_if(ratios.begin(), ratios.end(), stretched)));
    }
};

const ocl::OclMem* upload(const OperatorCall& call, std::uint32_t place, const std::vector<float>& values) {
    const ocl::OclMem* memory = keep_floats(call, place, std::max<std::size_t>(values.size(), 1));
    ocl::OclEnv& env = gpu_of(call.net).env();
    if (memory != nullptr && !values.empty())
        memory->viewed_as(env, 1, number(values.size()), ocl::Elem::kF32)
            .OclMemWrite(env, values.data(), values.size() * sizeof(float));
    return memory;
}

} // namespace

std::uint32_t run_nv21_to_rgb(const OperatorCall& call) {
    const KelN_Tensor& out = call.output();
    if (out.shape[kC] != 3 || call.input().shape[kC] != 2 || out.shape[kH] < 2) return kNetInvalid;
    return launch(call, "nv21_to_rgb", row_pairs(call, out), 0, call.input(), out, order_of(call, call.input()));
}

std::uint32_t run_rgb_to_nv21(const OperatorCall& call) {
    const KelN_Tensor& in = call.input();
    if (in.shape[kC] != 3 || call.output().shape[kC] != 2) return kNetInvalid;
    if (in.shape[kH] % 2 != 0) return KELN_FAIL(kNetUnsupported, "[ERROR] The height of the output should be even.");
    return launch(call, "rgb_to_nv21", row_pairs(call, in), 0, in, call.output(), order_of(call, call.output()));
}

std::uint32_t run_prior_box(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_PriorBoxLayer>();
    const PriorSizes sizes(call);
    if (sizes.smallest.empty() || (!sizes.largest.empty() && sizes.largest.size() < sizes.smallest.size()))
        return kNetInvalid;
    const KelN_Tensor& map = call.input();
    const KelN_Tensor& image = call.input(call.inputs() > 1 ? 1 : 0);
    Priors how = {};
    how.width = number(map.shape[kW]);
    how.height = number(map.shape[kH]);
    const bool own = layer.image_width != 0 && layer.image_height != 0;
    how.image_width = static_cast<float>(own ? layer.image_width : image.shape[kW]);
    how.image_height = static_cast<float>(own ? layer.image_height : image.shape[kH]);
    const bool steps = layer.step_width != 0 && layer.step_height != 0;
    how.step_width = steps ? layer.step_width : how.image_width / static_cast<float>(how.width);
    how.step_height = steps ? layer.step_height : how.image_height / static_cast<float>(how.height);
    how.offset = layer.offset;
    for (int i = 0; i < 4; ++i) how.variances[i] = layer.variances[layer.variance_count == 1 ? 0 : i];
    how.smallest = number(sizes.smallest.size());
    how.largest = number(sizes.largest.size());
    how.ratios = number(sizes.ratios.size());
    how.clipped = int{layer.clips != 0};

    if (sizes.boxes() != layer.boxes_per_cell)
        return KELN_FAIL(kNetInvalid, "Error: the sizes give another number of boxes.");
    const ocl::OclMem* lists[] = {upload(call, 0, sizes.smallest), upload(call, 1, sizes.largest),
                                  upload(call, 2, sizes.ratios)};
    if (std::count(lists, lists + 3, nullptr) != 0) return kNetTooSmall;
    return launch(call, "priorbox", {how.width * how.height * how.smallest}, 0, *lists[0], *lists[1], *lists[2],
                  call.output(), how);
}

std::uint32_t run_cost_volume(const OperatorCall& call) {
    if (!std::equal(call.input(0).shape, call.input(0).shape + 5, call.input(1).shape)) return kNetInvalid;
    return launch(call, "cost_volume", items(call, call.output()), 0, call.input(0), call.input(1), call.output(),
                  std::clamp(number(call, 9), 1, number(call.output().shape[kW])));
}

std::uint32_t run_gman(const OperatorCall& call) {
    const std::uint32_t channels = call.input().shape[kC];
    const int each = std::max(number(word(call, 8) / channels), 1);
    if (std::min(constant_elements(call, 0), constant_elements(call, 1)) < (channels + each - 1) / each)
        return kNetInvalid;
    return launch(call, "gman", items(call, call.output()), 0, call.input(), call.output(), Constant{0}, Constant{1},
                  each);
}

} // namespace nyxe::engine::gpu
