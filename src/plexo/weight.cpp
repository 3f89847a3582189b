#include "plexo/weight.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/median.h"

namespace nyxe::plexo {
namespace {

// Work items of four and of eight columns each.
constexpr int quarters(int cols) { return (cols + 3) / 4; }
constexpr int eighths(int cols) { return (cols + 7) / 8; }

// How much two frames differ by noise, in variances of one.
constexpr float kNoiseOfTwo = 2.6f;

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

} // namespace

FrameWeight::FrameWeight(OclEnv& env, const plexo_tuning& param, SpareMemory& spare) : env_(env), param_(param) {
    const int rows = param.halfRows, cols = param.halfCols;
    noiseRef_ = spare.take(env, rows, cols, Elem::kF32);
    const std::size_t half = aligned(noiseRef_.byte_size());
    const OclMem both = OclMem::OclMemCreate(env, 1, static_cast<int>(half), Elem::kI16);
    boxSum_ = both.viewed_as(env, rows, cols, Elem::kI32);
    diff_ = both.viewed_as(env, rows, cols, Elem::kI32, half);
    trust_ = OclMem::OclMemCreate(env, (rows + AREA - 1) / AREA, (cols + AREA - 1) / AREA, Elem::kF32);
    idle_ = both.viewed_as(env, param.rows, param.cols, Elem::kI16);
}

// How much two frames differ by noise, against the sensor's noise model: the median over many short runs of pixels.
// Two measures see it, the difference itself, where most of a scene stands still, and the grain of the reference,
// where most of it is smooth. Motion and texture only add, so the smaller one is right. The model
// keeps a small say.
float FrameWeight::measured_noise(const OclMem& reference_lum) const {
    constexpr std::size_t kRun = 64;
    constexpr float kUsual = 0.42f; // the model is generous
    constexpr float kSay = 0.125f;
    constexpr float kDark = 0.5f; // light squared, in units of the model
    const std::vector<std::int32_t> difference = read_sparse<std::int32_t>(env_, diff_);
    const std::vector<std::int16_t> reference = read_sparse<std::int16_t>(env_, reference_lum);
    const std::vector<float> expected = read_sparse<float>(env_, noiseRef_);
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
    if (env_.failed() || by_grain.empty()) return kUsual;
    constexpr float kLeast = 0.02f; // a burst without noise still has rounding errors
    const float noise = std::max(std::min(median(by_difference), median(by_grain)), kLeast);
    return noise * std::pow(kUsual / noise, kSay);
}

void FrameWeight::expect_noise(float scale) const {
    env_.launch("Knl_Box0_7x7_step2", "Knl_Box0_7x7_step2_ocl", {eighths(boxSum_.cols), boxSum_.rows}, {64, 1}, boxSum_,
                noiseRef_, shape_of(boxSum_), noise_model(scale));
}

void FrameWeight::sum_reference(const OclMem& lum) const {
    env_.launch("Knl_Box0_7x7_step1", "Knl_Box0_7x7_step1_ocl", {quarters(lum.cols), lum.rows}, {16, 8}, lum, boxSum_,
                shape_of(lum));
}

void FrameWeight::compare(const Frame& frame, const Reference& reference, const OclMem& flow) const {
    constexpr const char* kName = "warp_diff_kernel_ocl";
    constexpr WorkSize kLocal = {32, 16};
    const OclMem& lum = frame.lum;
    const gpu::MergeShapes shapes = merge_shapes(frame, reference, flow);
    env_.launch("Knl_warp_diff", kName, {eighths(lum.cols), lum.rows}, kLocal, lum, reference.lum, flow, noiseRef_,
                diff_, shapes);
    env_.launch("Knl_warp_diff_colour", kName, {eighths(lum.cols), (lum.rows + 1) / 2}, kLocal, frame.yuv,
                reference.cells, flow, noiseRef_, diff_, shapes);
}

// Whatever the sensor's noise model can't explain has moved.
OclMem FrameWeight::weigh_plainly(const Frame& frame, const Reference& reference, const OclMem& flow) {
    if (noise_scale_ == 0) {
        noise_scale_ = 1;
        sum_reference(reference.lum);
        expect_noise(noise_scale_);
    }
    const gpu::Shape shape = shape_of(frame.lum);
    env_.launch("Knl_warp_diff_plain", "warp_diff_kernel_ocl", {shape.cols, shape.rows}, {32, 16}, frame.lum,
                reference.lum, shape, flow, shape_of(flow, 2), diff_);
    env_.launch("Knl_Box_7x7_step1_plain", "Knl_Box_7x7_step1_ocl", {shape.cols, shape.rows}, {32, 1}, diff_, boxSum_,
                shape);
    env_.launch("Knl_Box_7x7_step2_plain", "Knl_Box_7x7_step2_ocl", {eighths(shape.cols), shape.rows}, {128, 4},
                boxSum_, noiseRef_, frame.lum, shape);
    return frame.lum; // which is gone from here on
}

OclMem FrameWeight::warp_diff_kernel_ocl(const Frame& frame, const Reference& reference, const OclMem& flow) {
    if (param_.plain) return weigh_plainly(frame, reference, flow);
    if (noise_scale_ == 0) {
        constexpr float kDivision = 0.27f; // at 8 the merge takes 1 dB less noise away
        sum_reference(reference.lum);
        expect_noise(1);
        compare(frame, reference, flow);
        noise_scale_ = measured_noise(reference.lum) * std::pow(param_.gainDivisor, -kDivision);
        expect_noise(noise_scale_);
    } else {
        compare(frame, reference, flow);
    }

    const gpu::Shape shape = shape_of(frame.lum);
    const gpu::Shape areas = shape_of(trust_);
    env_.launch("Knl_sum_areas", "trust_areas", {areas.cols, areas.rows}, {64, 4}, frame.yuv, reference.cells, flow,
                noiseRef_, merge_shapes(frame, reference, flow), boxSum_, areas);
    env_.launch("Knl_trust_areas", "trust_areas", {areas.cols, areas.rows}, {64, 4}, boxSum_, trust_, areas);
    env_.launch("Knl_Box_7x7_step1", "Knl_Box_7x7_step1_ocl", {eighths(shape.cols), shape.rows}, {32, 1}, diff_,
                noiseRef_, boxSum_, shape);
    OclMem weight = frame.lum; // which is gone from here on
    env_.launch("Knl_Box_7x7_step2", "Knl_Box_7x7_step2_ocl", {eighths(shape.cols), shape.rows}, {128, 4}, boxSum_,
                diff_, noiseRef_, reference.lum, weight, shape, trust_, areas);
    return weight;
}

} // namespace nyxe::plexo
