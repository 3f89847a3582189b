#include "nyxa/fusion/light_areas.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/bayer.h"

namespace nyxe {

namespace {

// 1 where a light would look like what is seen, were it clipped, too; 0 from such a difference of any colour on.
float alike(BayerCell light, BayerCell seen, float different) {
    return std::max(1 - highest(size_of(clip(light) - seen) / (seen + 0.1f)) / different, 0.0f);
}

// They grow with the frame, or the search around each of them would take four times as long for twice the width.
int side_in(cv::Size frame) {
    constexpr int kSide = 8, kWidth = 2048;
    return kSide * ((frame.width + kWidth - 1) / kWidth);
}

} // namespace

LightAreas::LightAreas(const CellView& darker, const CellView& brighter, cv::Size size, int bayer)
    : darker_(darker), brighter_(brighter), size_(size), places_(bayer_positions(bayer)), side_(side_in(size)),
      rows_((size.height + side_ - 1) / side_), columns_((size.width + side_ - 1) / side_),
      areas_(static_cast<std::size_t>(rows_ * columns_)) {
    each_area([&](int x, int y) { at(x, y) = read_area(x, y); });
    each_area([&](int x, int y) { at(x, y).whole = rate(x, y); });
}

void LightAreas::find_lights(const cv::Mat& same) {
    const int cells = side_ / 2;
    each_area([&](int x, int y) {
        const cv::Rect area = cv::Rect(cells * x, cells * y, cells, cells) & cv::Rect({0, 0}, same.size());
        at(x, y).still = at(x, y).highlights > 0 && cv::mean(same(area))[0] > 250;
    });
    each_area([&](int x, int y) { find_light(x, y); });
    for (int i = 0; i < rows_ * columns_; ++i) continue_light(i % columns_, i / columns_);
    for (int i = rows_ * columns_ - 1; i >= 0; --i) continue_light(i % columns_, i / columns_);
}

template <class Body> void LightAreas::each_area(Body&& body) {
    parallel_rows(rows_, side_ * size_.width, [&](int y) {
        for (int x = 0; x < columns_; ++x) body(x, y);
    });
}

LightAreas::Area LightAreas::read_area(int column, int row) const {
    Area area;
    float cells = 0, weights = 0;
    each_cell(column, row, [&](int x, int y) {
        ++cells;
        const BayerCell light = darker_.at(x, y);
        area.light += light;
        area.darkest = least(area.darkest, light);
        const BayerCell seen = clip(brighter_.at(x, y));
        if (highest(seen) <= kHighlight) return;
        const float weight = std::pow(sum(seen), 4); // the rim of a light is darker than its inside
        area.seen += weight * seen;
        weights += weight;
        ++area.highlights;
    });
    area.light /= std::max(cells, 1.0f);
    area.seen /= std::max(weights, 1e-3f);
    const int green = places_[kGreenOnRed], other = places_[kGreenOnBlue];
    area.light[green] = area.light[other] = (area.light[green] + area.light[other]) / 2;
    return area;
}

// The rim of a light is darker than what lies beside it.
float LightAreas::rate(int x, int y) const {
    const BayerCell light = at(x, y).light;
    if (highest(light) < kHighlight) return 0;
    float brightest = sum(light);
    for (int j = y - 1; j <= y + 1; ++j)
        for (int i = x - 1; i <= x + 1; ++i)
            if (inside(i, j)) brightest = std::max(brightest, sum(at(i, j).light));
    return std::clamp((sum(light) / brightest - 0.8f) / 0.15f, 0.0f, 1.0f);
}

// What stood still shows its own light; what moved is looked for among all else that did, first in its own place: it
// may have moved by less than its size.
void LightAreas::find_light(int x, int y) {
    constexpr float kDifferent = 0.15f, kElsewhere = 0.01f, kHere = 10;
    Area& own = at(x, y);
    if (own.highlights == 0) return;
    const int reach = own.still ? 0 : columns_ / 12;
    const float here = own.still ? 0 : alike(own.darkest, own.seen, kDifferent);
    float total = kHere * here;
    own.found = total * own.light;
    for (int j = std::max(y - reach, 0); j <= std::min(y + reach, rows_ - 1); ++j)
        for (int i = std::max(x - reach, 0); i <= std::min(x + reach, columns_ - 1); ++i) {
            const Area& other = at(i, j);
            if (other.whole <= 0 || other.still != own.still) continue;
            const auto distance = static_cast<float>(1 + (i - x) * (i - x) + (j - y) * (j - y));
            const float like = alike(other.light, own.seen, kDifferent);
            const float weight = other.whole * like * like * like / (distance * distance);
            own.found += weight * other.light;
            total += weight;
        }
    if (total > 0) own.found /= total, own.certainty = own.still ? 1 : std::max(here, kElsewhere);
}

// What looks alike side by side has one colour. Its brightness is kept: light_at fits it to what is seen.
void LightAreas::continue_light(int x, int y) {
    Area& own = at(x, y);
    if (own.highlights == 0 || own.certainty == 1) return;
    BayerCell light = own.certainty * own.found;
    float total = own.certainty, certain = own.certainty * own.certainty;
    for (const cv::Point way : {cv::Point(-1, 0), {1, 0}, {0, -1}, {0, 1}}) {
        if (!inside(x + way.x, y + way.y)) continue;
        const Area& other = at(x + way.x, y + way.y);
        const BayerCell found = fit(other.found, own.seen, other.found);
        const float weight = other.certainty * alike(other.seen, own.seen, 0.25f) * alike(found, own.seen, 0.15f);
        light += weight * other.found;
        total += weight;
        certain += weight * other.certainty;
    }
    if (total > 0) own.found = light / total, own.certainty = 0.98f * certain / total;
}

// Red or blue that clips alone, when nothing tells how much of it there is: lights and what they shine on mostly change
// as much from green to red as from blue to green.
BayerCell LightAreas::likely_light(BayerCell seen) const {
    constexpr float kClipped = 0.97f, kMost = 1.6f;
    const float green = (seen[places_[kGreenOnRed]] + seen[places_[kGreenOnBlue]]) / 2;
    if (green >= kClipped) return seen;
    const int red = places_[kRed], blue = places_[kBlue];
    for (const auto& [own, other] : {std::pair(red, blue), std::pair(blue, red)})
        if (seen[own] >= kClipped)
            seen[own] = std::clamp(green * green / std::max(seen[other], 0.1f), seen[own], kMost);
    return seen;
}

// It lies between the middles of four areas, of which those count that look like it.
BayerCell LightAreas::light_at(int x, int y, BayerCell seen) const {
    constexpr float kMostFlicker = 1.6f; // of lamps
    const int left = (x + side_ / 2) / side_ - 1, top = (y + side_ / 2) / side_ - 1;
    const auto near = [&](int sample, int place) {
        const int distance = std::abs(sample + 1 - side_ * place - side_ / 2);
        return std::max(1 - static_cast<float>(distance) / static_cast<float>(side_), 0.02f);
    };
    BayerCell light = {};
    float total = 0;
    for (int j = top; j <= top + 1; ++j)
        for (int i = left; i <= left + 1; ++i) {
            if (!inside(i, j) || at(i, j).certainty <= 0) continue;
            const Area& area = at(i, j);
            const BayerCell found = fit(area.found, seen, area.found);
            const float weight = near(x, i) * near(y, j) * area.certainty * (alike(found, seen, 0.2f) + 1e-3f);
            light += weight * found;
            total += weight;
        }
    const BayerCell likely = likely_light(seen);
    if (total <= 0) return likely * (2 - highest(known(seen))); // white at least, and rarely just that
    light /= total;
    const float doubt = 1 - alike(light, seen, 0.2f);
    light *= std::clamp(highest(seen / (light + 1e-3f)), 1.0f, kMostFlicker); // it is white at least where it clips
    return likely > seen ? light + doubt * most(likely - light, BayerCell{}) : light;
}

} // namespace nyxe
