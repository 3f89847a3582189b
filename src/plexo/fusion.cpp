// Adds a frame to the accumulator where it shows what the reference shows.
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/median.h"
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

// Work items of four and of eight columns each.
constexpr int quarters(int cols) { return (cols + 3) / 4; }
constexpr int eighths(int cols) { return (cols + 7) / 8; }

constexpr int kRowStep = 32;

// Every 32nd row of an image.
template <class T> std::vector<T> read_sparse(OclEnv& env, const OclMem& image) {
    OclMem sparse = image;
    sparse.rows = image.rows / kRowStep;
    sparse.pitch = image.pitch * kRowStep;
    std::vector<T> samples(static_cast<std::size_t>(sparse.rows) * sparse.cols);
    sparse.OclMemRead(env, samples.data(), sizeof(T) * sparse.cols);
    return samples;
}

// How much two frames differ by noise, against the sensor's noise model: the median over many short runs of pixels.
// Two measures see it, the difference itself, where most of a scene stands still, and the grain of the reference,
// where most of it is smooth. Motion and texture only add, so the smaller one is right. The model
// keeps a small say.
float measured_noise(OclMfState& state) {
    constexpr std::size_t kRun = 64;
    constexpr float kUsual = 0.42f; // the model is generous
    constexpr float kSay = 0.125f;
    constexpr float kDark = 0.5f; // light squared, in units of the model
    const std::vector<std::int32_t> difference = read_sparse<std::int32_t>(state.env, state.diff);
    const std::vector<std::int16_t> reference = read_sparse<std::int16_t>(state.env, state.lumRef);
    const std::vector<float> expected = read_sparse<float>(state.env, state.noiseRef);
    std::vector<float> by_difference;
    std::vector<float> by_grain;
    for (std::size_t run = 1; run + kRun < difference.size(); run += kRun) {
        float found = 0;
        float grain = 0;
        float model = 0;
        float light = 0;
        for (std::size_t i = run; i < run + kRun; ++i) {
            const auto bend = static_cast<float>(reference[i - 1] - 2 * reference[i] + reference[i + 1]);
            found += static_cast<float>(difference[i]);
            grain += bend * bend / 6; // 1 + 4 + 1 times the variance
            model += expected[i];
            light += reference[i];
        }
        // Half of the noise around black is cut off.
        if (light * light < kRun * kDark * model) continue;
        by_difference.push_back(found / model);
        by_grain.push_back(kNoiseOfTwo * grain / model);
    }
    if (state.env.failed() || by_grain.empty()) return kUsual;
    constexpr float kLeast = 0.02f; // a burst without noise still has rounding errors
    const float noise = std::max(std::min(median(by_difference), median(by_grain)), kLeast);
    return noise * std::pow(kUsual / noise, kSay);
}

// The squares of what the current frame differs in from the reference, whose luminance is `reference`.
void compare(OclMfState& state, const OclMem& reference) {
    constexpr const char* kName = "warp_diff_kernel_ocl";
    constexpr WorkSize kLocal = {32, 16};
    const OclMem& lum = state.lumCur;
    const gpu::MergeShapes shapes = merge_shapes(state);
    state.env.launch("Knl_warp_diff", kName, {lum.cols, lum.rows}, kLocal, lum, reference, state.flow, state.noiseRef,
                     state.diff, shapes);
    state.env.launch("Knl_warp_diff_colour", kName, {(lum.cols + 1) / 2, (lum.rows + 1) / 2}, kLocal, state.yuvCur,
                     state.yuvRef, state.flow, state.noiseRef, state.diff, shapes);
}

// Where the reference shows fine structure that the blurred frame lacks.
void weigh_structure(OclMfState& state) {
    constexpr const char* kName = "weigh_structure";
    const OclMem& lum = state.lumRef;
    state.env.launch("Knl_lost_7x7_step1", kName, {quarters(lum.cols), lum.rows}, {32, 1}, lum, state.lumBlurred,
                     state.boxSum, shape_of(lum));
    state.env.launch("Knl_lost_7x7_step2", kName, {eighths(lum.cols), lum.rows}, {128, 4}, state.boxSum, state.noiseRef,
                     state.weight, shape_of(lum), HandSteps(state.way).noise_lost() / kNoiseOfTwo);
}

} // namespace

gpu::MergeShapes merge_shapes(const OclMfState& state) {
    return {shape_of(state.yuvRef, 3), shape_of(state.lumRef), shape_of(state.flow, 2)};
}

void expect_noise(OclMfState& state, float scale) {
    const OclMem& lum = state.lumRef;
    const gpu::NoiseModel model = {state.param.noiseA * scale, state.param.noiseB * scale};
    state.env.launch("Knl_Box0_7x7_step1", "Knl_Box0_7x7_step1_ocl", {quarters(lum.cols), lum.rows}, {16, 8}, lum,
                     state.boxSum, shape_of(lum));
    state.env.launch("Knl_Box0_7x7_step2", "Knl_Box0_7x7_step2_ocl", {eighths(lum.cols), lum.rows}, {64, 1},
                     state.boxSum, state.noiseRef, shape_of(lum), model);
}

void warp_diff_kernel_ocl(OclMfState& state) {
    OclEnv& env = state.env;
    const OclMem& lum = state.lumCur;
    const bool first = state.noise_scale == 0;
    if (first) {
        constexpr float kDivision = 0.25f; // at 8 the merge takes 1 dB less noise away
        compare(state, state.lumRef);
        state.noise_scale = measured_noise(state) * std::pow(state.param.gainDivisor, -kDivision);
        expect_noise(state, state.noise_scale);
    }
    OclFindBlur(state);
    const bool blurred = state.way != cv::Point2f();
    if (blurred || !first) compare(state, blurred ? state.lumBlurred : state.lumRef);

    env.launch("Knl_Box_7x7_step1", "Knl_Box_7x7_step1_ocl", {quarters(lum.cols), lum.rows}, {32, 1}, state.diff,
               state.boxSum, shape_of(lum));
    state.weight = lum; // which is gone from here on
    // Patches belong to a smaller image. Frames that are too small for a search have none.
    constexpr int kFinest = plexo_tuning::finestLevel;
    constexpr PatchGeometry kPatches = plexo_tuning::patches(kFinest);
    const bool searched = state.param.levels >= kFinest;
    const OclMem& trust = searched ? state.patchCost : state.noiseRef;
    const gpu::Grid patches = {searched ? trust.cols : 0, trust.rows, kPatches.patch_stride << kFinest,
                               kPatches.patch_size_half << kFinest};
    env.launch("Knl_Box_7x7_step2", "Knl_Box_7x7_step2_ocl", {eighths(lum.cols), lum.rows}, {128, 4}, state.boxSum,
               state.noiseRef, state.lumRef, state.weight, shape_of(lum), trust, patches);
    if (blurred) weigh_structure(state);
}

void Fusion_25_kernel_ocl(OclMfState& state) {
    constexpr const char* kName = "Fusion_25_kernel_ocl";
    constexpr WorkSize kLocal = {64, 8};
    const OclMem& flow = state.flow;
    const WorkSize pairs = {(flow.cols / 2 + 1) / 2, flow.rows};
    ++state.merged;
    if (state.way == cv::Point2f())
        state.env.launch("Knl_Fusion_25", kName, pairs, kLocal, state.yuvCur, state.yuvRef, flow, state.weight,
                         state.accum, merge_shapes(state), state.merged);
    else
        state.env.launch("Knl_Fusion_blurred", kName, pairs, kLocal, state.yuvCur, state.yuvRef, flow, state.weight,
                         state.accum, merge_shapes(state), state.merged, as_argument(HandSteps(2 * state.way)));
}

} // namespace nyxe::plexo
