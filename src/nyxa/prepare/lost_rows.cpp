#include "nyxa/prepare/lost_rows.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "base/view.h"
#include "raw/raw_scale.h"

namespace nyxe {

// They are 0 throughout. So are dark rows of a sensor that cuts its noise off at 0, but then many other samples are,
// too.
bool has_lost_rows(const _tag_RAWImage& frame) {
    constexpr int kStep = 8; // rows
    constexpr double kFew = 0.001;
    const View<const std::uint16_t> samples = frame.view();
    const auto zeros_of = [&](int y) { return std::count(samples.row(y), samples.row(y) + samples.width(), 0); };
    const auto is_lost = [&](int y) {
        return std::all_of(samples.row(y), samples.row(y) + samples.width(), [](int sample) { return sample == 0; });
    };
    std::int64_t lost = 0, zeros = 0, rows = 0;
    for (int y = 0; y < samples.height(); y += kStep) lost += is_lost(y);
    if (lost == 0) return false;
    for (int y = 0; y < samples.height(); y += kStep, ++rows) zeros += zeros_of(y);
    const auto width = std::int64_t{samples.width()};
    return static_cast<double>(zeros - lost * width) <= kFew * static_cast<double>((rows - lost) * width);
}

// What clips in the whole frame becomes white: lamps would else turn pink.
void make_from_whole(const _tag_RAWImage& torn, const _tag_RAWImage& whole) {
    const float share = std::exp2(torn.ev - whole.ev);
    const auto white = static_cast<int>(white_level(whole.depth));
    parallel_rows(torn.height, torn.width, [&](int y) {
        const std::uint16_t* from = whole.view().row(y);
        std::uint16_t* to = torn.view().row(y);
        for (int x = 0; x < torn.width; ++x) {
            const auto place = static_cast<std::size_t>(y % 2 * 2 + x % 2);
            const auto light = static_cast<float>(from[x] - static_cast<int>(whole.black_level[place]));
            const int sample = static_cast<int>(torn.black_level[place]) + static_cast<int>(std::lround(light * share));
            to[x] = static_cast<std::uint16_t>(from[x] >= white ? white : std::clamp(sample, 0, white));
        }
    });
}

} // namespace nyxe
