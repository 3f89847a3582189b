/*
 * Prepares a raw burst for merge() and finishes the picture afterwards. A run checks the frames,
 * normalises them in place while making their luminance, lets merge() average them into the first
 * one, and then lifts black to the level that was asked for. The frame records point to the
 * caller's pixels, so once normalising has begun all frames used are changed, even if the run is
 * cancelled later. Cancelling is asked for between the steps, up to the end of matching, and a
 * second run on the same frames would normalise them twice.
 */
#include "burst/mf_impl.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "burst/normalise.h"

namespace nyxe {

using namespace burst;
using namespace PRAX_qv;

namespace {

constexpr int kBlock = 16;
constexpr int kWhite = 16383;
constexpr std::uint32_t kVeryDark = 490; // lux index from which luminance is taken one stop brighter

// Any size other than 16 or 32 becomes 64.
int known_tile(int tile) { return tile == 16 || tile == 32 ? tile : 64; }

// The same memory, read as signed numbers. The values make sense as such once normalise() has
// written them.
View<std::int16_t> signed_view(const _tag_RAWImage& frame) {
    return {reinterpret_cast<std::int16_t*>(frame.data), frame.width, frame.height, frame.step};
}

// Black was 0 until now.
void set_black(View<std::int16_t> samples, int black) {
    // Values that are still negative after the shift become 0. As samples reach 16383, `black` may
    // be at most 16384 for the sum to fit into 16 bits.
    parallel_rows(samples.height(), samples.width(), [&](int y) {
        std::int16_t* const row = samples.row(y);
        for (int x = 0; x < samples.width(); ++x) row[x] = static_cast<std::int16_t>(std::max(row[x] + black, 0));
    });
}

// The noise that luminance shows at the frame's gain, as measured on the sensors this merge was made for.
NoiseModel noise_model(const _tag_RAWImage& frame, float csvar) {
    // With both gains at 1 this is 150, which gives a slope of 0.08 and an offset of 1.31; csvar 4
    // makes them 0.32 and 5.23.
    const float gain = frame.sensorGain * 1.5f * frame.ispGain * 100.0f;
    const double slope = gain * 0.0005 + 0.0050057;
    const double offset = gain * 0.00044 + gain * 7.6e-7 * gain + 1.225;
    return {static_cast<float>(slope) * csvar, static_cast<float>(offset) * csvar};
}

} // namespace

// Members are initialised in the order of their declaration, and the sizes need frames_ to be
// there first. The sizes are rounded down by clearing the low bits: 3000 becomes 2992. `count`
// must not be negative, and the gain map is held by reference, so it must live until run() is
// over.
MF_Impl::MF_Impl(const std::vector<_tag_RAWImage>& frames, int count, const cv::Mat& gain_map, MergeSettings settings)
    : frames_(frames.begin(), frames.begin() + std::min<std::ptrdiff_t>(count, std::ssize(frames))),
      gain_map_(gain_map), settings_(std::move(settings)),
      width_(frames_.empty() ? 0 : frames_[0].width & ~(kBlock - 1)),
      height_(frames_.empty() ? 0 : frames_[0].height & ~(kBlock - 1)) {
    settings_.tile_size = known_tile(settings_.tile_size);
}

__tag_rect MF_Impl::valid_rect() const { return {8, 8, width_, height_}; }

bool MF_Impl::usable() const {
    // A tile counts cells and the size counts samples, so more than two tiles have to fit each
    // way: above 256 samples for tiles of 64.
    if (frames_.empty() || std::min(width_, height_) <= 4 * settings_.tile_size) return false;
    const _tag_RAWImage& first = frames_[0];
    if ((first.width | first.height) % 2 != 0) return false;
    if (gain_map_.cols != first.width || gain_map_.rows != first.height || gain_map_.type() != CV_16UC1) return false;
    // One normalisation is used for all frames, so they must agree in depth. More than 14 bits
    // would make the shift to the 14-bit scale negative.
    return std::all_of(frames_.begin(), frames_.end(), [&](const _tag_RAWImage& frame) {
        return frame.data != nullptr && frame.width == first.width && frame.height == first.height &&
               frame.depth == first.depth && frame.depth <= 14;
    });
}

std::vector<Frame> MF_Impl::normalise() const {
    const _tag_RAWImage& first = frames_[0];
    // A shift of 6 brings four white samples, 4 * 16383, to 1023. With 5 the luminance is twice as
    // large and reaches its limit at half the light.
    Normalisation how{first.depth, {}, {}, first.luxIndex >= kVeryDark ? 5 : 6};
    // Black moves to the 14-bit scale with the samples: 64 at a depth of 10 becomes 1024.
    for (std::size_t i = 0; i < 4; ++i) how.black[i] = static_cast<int>(first.black_level[i]) << (14 - first.depth);
    // Stretches what is left above black to the full range again: black at 1024 gives 16383 /
    // 15359, about 1.067. The first position's black serves for all four, and the max avoids a
    // division by 0.
    how.gain.fill(first.ispGain * kWhite / static_cast<float>(std::max(kWhite - how.black[0], 1)));
    std::vector<Frame> frames;
    for (const _tag_RAWImage& frame : frames_) {
        cv::Mat luminance = luminance_image(frame.width / 2, frame.height / 2);
        // The whole frame is normalised, and only the views handed on are cut to blocks. The
        // margin is thus on the same scale when set_black() goes over the whole frame.
        burst::normalise(frame.view(), view_of<const std::uint16_t>(gain_map_), how, view_of<std::int16_t>(luminance));
        frames.push_back({signed_view(frame).part(0, 0, width_, height_), luminance({0, 0, width_ / 2, height_ / 2})});
    }
    return frames;
}

bool MF_Impl::cancelled() const {
    logPrint(kInfo, "mf_callback in");
    if (!settings_.cancelled || !settings_.cancelled()) return false;
    logPrint(kInfo, "mf_callback return=%d", KEL_NYXE_ERR_CANCELLED);
    return true;
}

int MF_Impl::run() {
    logPrint(kInfo, "prepare run");
    if (!usable()) return KEL_NYXE_ERR_INVALID_PARAM;
    logPrint(kInfo, "prepare end");
    if (cancelled()) return KEL_NYXE_ERR_CANCELLED;
    logPrint(kInfo, "Luminary run");
    const std::vector<Frame> frames = normalise();
    logPrint(kInfo, "Luminary end");
    if (cancelled()) return KEL_NYXE_ERR_CANCELLED;
    Settings settings{noise_model(frames_[0], settings_.csvar), settings_.tile_size};
    // After the weights the callback is not polled any more, since merge() no longer stops there.
    settings.ended = [this](Stage stage) {
        if (stage == Stage::kCamera) logPrint(kInfo, "get_homo_matrix end");
        return (stage != Stage::kCamera && stage != Stage::kMatch) || !cancelled();
    };
    // Lets noise below black survive the merge just as far as set_black() can lift it: with black
    // at 64, the lowest merged value is -64 and becomes 0.
    settings.darkest = -settings_.black;
    if (settings_.method == Method::kPlain) settings.plain = mf_rules(settings.noise, frames_[0].luxIndex);
    logPrint(kInfo, "get_homo_matrix run");
    if (!merge(frames, settings)) return KEL_NYXE_ERR_CANCELLED;
    set_black(signed_view(frames_[0]), settings_.black); // with what whole blocks do not cover: the first frame alone
    return KEL_NYXE_OK;
}

} // namespace nyxe
