#include "nyxa/prepare/lost_rows.h"

#include <algorithm>

#include "base/view.h"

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

} // namespace nyxe
