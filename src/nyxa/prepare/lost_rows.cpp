#include "nyxa/prepare/lost_rows.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "base/view.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

bool is_lost(const _tag_RAWImage& frame, int y) {
    const std::uint16_t* row = frame.view().row(y);
    return std::all_of(row, row + frame.width, [](int sample) { return sample == 0; });
}

// Gives a frame the samples that it would have from what another one saw there. Where a colour clips there, all of them
// are white in a darker exposure: lamps would else turn pink or green.
void copy_row(const _tag_RAWImage& from, const _tag_RAWImage& to, int y) {
    const float share = std::exp2(to.ev - from.ev);
    const auto white = static_cast<int>(white_level(from.depth));
    const std::uint16_t *in = from.view().row(y), *beside = from.view().row(y ^ 1);
    std::uint16_t* out = to.view().row(y);
    for (int x = 0; x < to.width; ++x) {
        const auto place = static_cast<std::size_t>(y % 2 * 2 + x % 2);
        const auto light = static_cast<float>(in[x] - static_cast<int>(from.black_level[place]));
        const int sample = static_cast<int>(to.black_level[place]) + static_cast<int>(std::lround(light * share));
        const int brightest =
            share < 1 ? std::max(std::max(in[x], in[x ^ 1]), std::max(beside[x], beside[x ^ 1])) : in[x];
        out[x] = static_cast<std::uint16_t>(brightest >= white ? white : std::clamp(sample, 0, white));
    }
}

} // namespace

// They are 0 throughout. So are dark rows of a sensor that cuts its noise off at 0, but then many other samples are,
// too.
bool has_lost_rows(const _tag_RAWImage& frame) {
    constexpr int kStep = 8; // rows
    constexpr double kFew = 0.001;
    const View<const std::uint16_t> samples = frame.view();
    const auto zeros_of = [&](int y) { return std::count(samples.row(y), samples.row(y) + samples.width(), 0); };
    std::int64_t lost = 0, zeros = 0, rows = 0;
    for (int y = 0; y < samples.height(); y += kStep) lost += is_lost(frame, y);
    if (lost == 0) return false;
    for (int y = 0; y < samples.height(); y += kStep, ++rows) zeros += zeros_of(y);
    const auto width = std::int64_t{samples.width()};
    return static_cast<double>(zeros - lost * width) <= kFew * static_cast<double>((rows - lost) * width);
}

void make_from_whole(const _tag_RAWImage& torn, const _tag_RAWImage& whole) {
    parallel_rows(torn.height, torn.width, [&](int y) { copy_row(whole, torn, y); });
}

void fill_lost_rows(const _tag_RAWImage& torn, const std::vector<_tag_RAWImage>& frames) {
    if (!has_lost_rows(torn)) return;
    parallel_rows(torn.height, torn.width, [&](int y) {
        if (!is_lost(torn, y)) return;
        const auto from =
            std::find_if(frames.rbegin(), frames.rend(), [=](const auto& other) { return !is_lost(other, y); });
        if (from != frames.rend()) copy_row(*from, torn, y);
    });
}

} // namespace nyxe
