/*
 * Runs the steps on one record: the frames are normalised in place, merged into the reference,
 * corrected for lens shading, denoised, toned and written back in the units of the raw format. The
 * constructor fixes the crop, the Bayer order and the levels by position, and the later steps rely
 * on these. From the merge on, the picture lies as signed 14-bit samples in the memory of the
 * first input, until write_back turns it into raw values there.
 */
#include "lumfa/run.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "base/bayer.h"
#include "base/frame_image.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "burst/normalise.h"
#include "lumfa/check.h"
#include "lumfa/lens_shading.h"
#include "lumfa/reference.h"
#include "lumfa/tone.h"

namespace nyxe::lumfa {

namespace {

constexpr float kWhite = 16383.0f;
constexpr int kBlock = 16;

std::int32_t bayer_of(const OvlxImage& image) {
    std::int32_t depth = 0, bayer = ZBP_RGGB;
    parse_raw_format(image.pixelFormat, depth, bayer);
    return bayer;
}

// Whole blocks around the middle of the frame, which begin on an even row and column.
__tag_rect middle_blocks(int width, int height) {
    // A width of 4030 gives 4016 columns; the 14 left over are halved to 7 and rounded down to an
    // even 6, which keeps the Bayer order of the frame.
    const int cols = width & ~(kBlock - 1), rows = height & ~(kBlock - 1);
    const int left = (width - cols) / 2 & ~1, top = (height - rows) / 2 & ~1;
    return {left, top, left + cols, top + rows};
}

// The same, but they begin on a blue sample.
__tag_rect blocks_from_blue(const OvlxImage& image) {
    const int blue = bayer_positions(bayer_of(image))[kBlue];
    // Two samples are held back so that the shift by one onto blue stays inside. A width of 4000
    // gives 3984 columns starting at 8 or 9.
    const __tag_rect even = middle_blocks(image.width - 2, image.height - 2);
    const int cols = even.right - even.left, rows = even.bottom - even.top;
    const int left = ((image.width - cols) / 2 & ~1) + blue % 2, top = ((image.height - rows) / 2 & ~1) + blue / 2;
    return {left, top, left + cols, top + rows};
}

// The noise that luminance shows at the frame's gain, as measured on the sensors this merge was made for.
burst::NoiseModel noise_model(const md& record) {
    // With both gains at 1, iso is 100, the slope 0.055 and the offset 0.271; a csvar of 8 raises
    // them to 0.44 and 2.17.
    const double iso = record.ispgain * 100.0 * record.sensorgain;
    const double slope = iso * 0.0005 + 0.0050057;
    const double offset = iso * 0.000394 + iso * 7.06e-7 * iso + 0.225;
    return {static_cast<float>(slope) * record.csvar, static_cast<float>(offset) * record.csvar};
}

View<std::int16_t> as_signed(View<std::uint16_t> view) {
    return {reinterpret_cast<std::int16_t*>(view.data()), view.width(), view.height(), view.pitch()};
}

} // namespace

Run::Run(md& record, StepTimes& times)
    : record_(record), times_(times), plain_(record.method == Method::kPlain),
      crop_(plain_ ? blocks_from_blue(record.input[0]) : middle_blocks(record.input[0].width, record.input[0].height)),
      bayer_(plain_ ? std::int32_t{ZBP_BGGR} : bayer_of(record.input[0])) {
    // The record holds blue first, but bayer_spread is given red first.
    const std::array<float, 3> rgb = {record.wbbgr[2], record.wbbgr[1], record.wbbgr[0]};
    stretch_ = bayer_spread(rgb.data(), bayer_);
    for (int i = 0; i < 4; ++i) {
        const auto own = static_cast<std::size_t>(i);
        // Maps a position in the crop's cell to the one in the frame's cell. With left 1 and top
        // 0, position 0 of the crop is 1 in the frame and position 3 is 2.
        const auto in_frame = static_cast<std::size_t>((i / 2 + crop_.top) % 2 * 2 + (i + crop_.left) % 2);
        black_[own] = record.blacklevel[in_frame];
        white_[own] = record.whitelevel[in_frame];
        // A black of 64 and a white of 1023 leave 959 steps, so the factor is 17.08 before white
        // balance. White must lie above black here.
        stretch_[own] *= kWhite / static_cast<float>(white_[own] - black_[own]);
    }
}

void Run::operator()() {
    record_.croprect = crop_;
    tell_crop(record_);
    // A view of the first input's memory, so the following steps work on the same samples one
    // after another.
    const View<std::int16_t> merged = implement();
    times_.end("lumfa implement");
    if (has_lens_shading(record_)) lumfa_lens_shading(merged, record_.lsctable, bayer_);
    times_.end("lens shading");
    denoise(merged);
    times_.end("ai denoise");
    if ((record_.stepmask & kLumfaTone) != 0) lumfa_tone(merged, record_);
    times_.end("tone mapping");
    write_back(merged, cropped(0));
    times_.end("clip");
    if (!plain_) return;
    const __tag_rect crop = crop_;
    // Only the reported rectangle shrinks, by 2 or 3 samples a side, to even coordinates: left 9
    // becomes 12 and right 3993 becomes 3990. It comes last because the steps before use crop_.
    record_.croprect = {(crop.left + 3) & ~1, (crop.top + 3) & ~1, (crop.right - 2) & ~1, (crop.bottom - 2) & ~1};
}

// Returns the merged frame, which lies in the first input.
View<std::int16_t> Run::implement() {
    const bool merges = (record_.stepmask & kLumfaMerge) != 0;
    StepTimes parts(record_, merges ? "│ " : nullptr);
    parts.end("prepare");
    std::vector<burst::Frame> frames = normalise();
    parts.end("luminary");
    record_.idxref = choose_reference(frames, record_.idxref, (1 << luminance_bits()) - 1);
    tell_reference(record_);
    // Puts the reference first in the list for the merge. The samples don't move, so the result is
    // in the memory of input idxref until it is copied below.
    std::swap(frames[0], frames[static_cast<std::size_t>(record_.idxref)]);
    parts.end("idxref");
    if (merges) merge(frames, parts);
    const View<std::int16_t> merged = as_signed(cropped(0));
    if (record_.idxref != 0) copy_plane(cropped(static_cast<std::size_t>(record_.idxref)), cropped(0));
    return merged;
}

// The larger the tiles of the search, the fewer bits leave room for their squares.
int Run::luminance_bits() const {
    if (!plain_) return 10;
    return record_.tilesize == 16 ? 12 : record_.tilesize == 32 ? 11 : 10;
}

std::vector<burst::Frame> Run::normalise() const {
    // Four samples of 14 bits add up to 16 bits. For a luminance of 11 bits the shift is 5: 4 *
    // 16383 >> 5 is 2047.
    constexpr int kCellBits = 16; // of the sum of four samples
    burst::Normalisation how{14, black_, {}, kCellBits - luminance_bits(), plain_, (1 << luminance_bits()) - 1};
    for (std::size_t i = 0; i < 4; ++i) how.gain[i] = stretch_[i] * record_.ispgain;
    std::vector<burst::Frame> frames;
    // Without the merge step just the first frame is prepared, and any request for a reference
    // then ends at 0.
    const std::size_t count = (record_.stepmask & kLumfaMerge) != 0 ? static_cast<std::size_t>(record_.count) : 1;
    for (std::size_t i = 0; i < count; ++i) {
        const View<std::uint16_t> samples = cropped(i);
        const cv::Mat luminance = burst::luminance_image(samples.width() / 2, samples.height() / 2);
        burst::normalise(samples, {}, how, view_of<std::int16_t>(luminance));
        frames.push_back({as_signed(samples), luminance});
    }
    return frames;
}

void Run::merge(const std::vector<burst::Frame>& frames, StepTimes& parts) const {
    // The time allowed starts with the merge; normalising and choosing the reference don't use it
    // up.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(record_.chktime);
    burst::Settings settings{noise_model(record_), record_.tilesize};
    if (record_.spatial == 0) settings.domain = burst::BlendDomain::kFrequencies;
    settings.late = [end] { return std::chrono::steady_clock::now() >= end; };
    settings.ended = [&parts](burst::Stage stage) {
        // Indexed by the value of the stage, so the names must keep the order of burst::Stage.
        constexpr const char* kNames[] = {"homography", "match", "weight", "fusion"};
        parts.end(kNames[static_cast<int>(stage)]);
        return true;
    };
    settings.darkest = -static_cast<int>(kWhite); // so that averages of the darkest noise don't lift the shadows
    if (plain_) settings.plain = burst::lumfa_rules(settings.noise, (1 << luminance_bits()) - 1, record_.bdlarge);
    burst::merge(frames, settings);
    parts.end("summary"); // and the last are parts of the fusion
    parts.end("normalize");
}

void Run::denoise(View<std::int16_t> merged) {
    // The second input is free by now, as the result was already copied to the first even if the
    // reference was input 1.
    if (plain_ && record_.count >= 2) write_back(merged, cropped(1));
    if ((record_.stepmask & kLumfaDenoise) == 0 || record_.workspace == nullptr) return;
    const OvlxImage& first = record_.input[0];
    *record_.workspace = {record_.verbose,
                          bayer_of(first),
                          record_.ispgain * record_.sensorgain,
                          as_signed(raw_view(first)),
                          crop_,
                          record_.count >= 3 ? record_.input[static_cast<std::size_t>(record_.count) - 1].planes[0]
                                             : nullptr};
    lumfa_denoise_hook(*record_.workspace);
}

// Back to the frame's own units. The digital gain stays in.
void Run::write_back(View<const std::int16_t> merged, View<std::uint16_t> out) const {
    // Undoes stretch_ but not ispgain. With black 64 and a factor of 17.08, a sample of 1708
    // becomes 164. Values that noise or gain pushed outside are clamped to 0 and the white level.
    parallel_rows(out.height(), out.width(), [&](int y) {
        const std::int16_t* from = merged.row(y);
        std::uint16_t* to = out.row(y);
        for (int x = 0; x < out.width(); ++x) {
            const auto position = static_cast<std::size_t>(2 * (y % 2) + x % 2);
            const float value = static_cast<float>(black_[position]) + static_cast<float>(from[x]) / stretch_[position];
            to[x] = static_cast<std::uint16_t>(
                std::nearbyint(std::clamp(value, 0.0f, static_cast<float>(white_[position]))));
        }
    });
}

View<std::uint16_t> Run::cropped(std::size_t input) const {
    return raw_view(record_.input[input])
        .part(crop_.left, crop_.top, crop_.right - crop_.left, crop_.bottom - crop_.top);
}

} // namespace nyxe::lumfa
