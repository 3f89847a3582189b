#include "raw/frame_levels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/median.h"
#include "base/parallel.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// How much brighter a frame is than another one: everywhere by an offset, where black has drifted, and by a share of
// the light. Lamps on the mains make bands, up to four in a frame, so the share is a sum of waves from top to bottom,
// the first of which is flat.
constexpr int kWaves = 9;
using Difference = cv::Vec<double, 1 + kWaves>; // the offset and the waves

// What a place of this light has of each part of a difference; `y` goes from 0 to 1.
Difference parts_of(double light, double y) {
    Difference parts = {1};
    for (int i = 0; i < kWaves; ++i) parts[i + 1] = light * std::cos(CV_PI * i * y);
    return parts;
}

struct Place {
    Difference parts;
    double more;     // of light than in the other frame
    double bearable; // the same, when merges don't mind
};

std::vector<Place> compare(const BlockMeans& first, const BlockMeans& other, float white) {
    constexpr double kBorne = 0.05; // of the light
    std::vector<float> lights;
    std::vector<Place> places;
    for (std::size_t i = 0; i < first.means.size(); ++i) {
        const float a = first.light(i), b = other.light(i), light = (a + b) / 2; // of both: chance makes none brighter
        if (std::max(a, b) > white / 2) continue;                                // lamps may be clipped
        const double row = static_cast<double>(i / static_cast<std::size_t>(first.cols));
        places.push_back({parts_of(light, (row + 0.5) * first.row_height), b - a, kBorne * std::max(light, 0.0f)});
        lights.push_back(light);
    }
    const double dark = kBorne * std::max(quantile(lights, 0.25f), 1.0f);
    for (Place& place : places) place.bearable += dark;
    return places;
}

// What a darker exposure shows beside its share of the light. Black has been mended already; lamps may be clipped in
// the brightest one, and where little light is there is mostly noise.
std::vector<Place> compare_exposures(const BlockMeans& darker, const BlockMeans& brightest, float share, float white) {
    constexpr double kBorne = 0.05, kMostlyNoise = 0.6; // of the light, and of the places
    std::vector<float> lights;
    for (std::size_t i = 0; i < brightest.means.size(); ++i)
        if (const float light = brightest.light(i); light < white / 2) lights.push_back(light);
    const float least = std::max(quantile(lights, kMostlyNoise), 1.0f);
    std::vector<Place> places;
    for (std::size_t i = 0; i < brightest.means.size(); ++i) {
        if (brightest.light(i) < least || brightest.light(i) >= white / 2) continue;
        const float a = share * brightest.light(i), b = darker.light(i), light = (a + b) / 2;
        const double row = static_cast<double>(i / static_cast<std::size_t>(darker.cols));
        places.push_back(
            {parts_of(light, (row + 0.5) * darker.row_height), b - a, kBorne * std::max(light, share * least)});
        places.back().parts[0] = 0;
    }
    return places;
}

template <class Measure> float quantile_of(const std::vector<Place>& places, float share, Measure&& measure) {
    std::vector<float> sizes;
    for (const Place& place : places) sizes.push_back(static_cast<float>(std::abs(measure(place)) / place.bearable));
    return quantile(sizes, share);
}

// Least squares, in which a place counts less the further it lies from the last result, as where something has moved.
Difference fit(const std::vector<Place>& places, const Difference& last, double typical, double calm) {
    auto products = cv::Matx<double, 1 + kWaves, 1 + kWaves>::zeros();
    Difference sums;
    for (const Place& place : places) {
        const double left = (place.more - last.dot(place.parts)) / place.bearable;
        const double weight = 1 / (place.bearable * place.bearable * (typical * typical + left * left));
        products += (weight * place.parts) * place.parts.t();
        sums += weight * place.more * place.parts;
    }
    for (int i = 0; i <= kWaves; ++i) products(i, i) = (1 + calm) * products(i, i) + 1e-9; // some may be alike
    return products.solve(sums, cv::DECOMP_CHOLESKY);
}

struct Finding {
    Difference difference;
    bool plain = false; // merges would mind it, and it is no chance
    float left = 0;     // typical difference that it does not explain, in bearable ones
};

// `calm` keeps the waves low where no place tells of them.
Finding explain(const std::vector<Place>& places, double calm = 0.001) {
    constexpr int kRounds = 5;
    constexpr float kMinded = 1;
    constexpr float kLeft = 0.5f; // of the differences; things that move leave all of theirs
    Finding found;
    const auto left = [&](const Place& place) { return place.more - found.difference.dot(place.parts); };
    const auto explained = [&](const Place& place) { return found.difference.dot(place.parts); };
    const float before = quantile_of(places, 0.5f, left);
    float after = before;
    for (int i = 0; i < kRounds; ++i) {
        found.difference = fit(places, found.difference, std::max(after, 0.1f), calm);
        after = quantile_of(places, 0.5f, left);
    }
    const float seen = quantile_of(places, 0.75f, explained);
    found.plain = seen > kMinded && after < kLeft * before;
    found.left = after;
    return found;
}

// Whether black that lies elsewhere explains it better: its level may not be known well enough.
bool is_black(std::vector<Place> places, const Finding& found) {
    for (Place& place : places) place.parts = parts_of(0, 0);
    return explain(places).left < found.left;
}

// Beside what the difference was found from; its share is that of the mean of the two.
double brightness(const Finding& found, double y) {
    Difference waves = parts_of(1, y);
    waves[0] = 0;
    const double share = std::clamp(found.difference.dot(waves), -1.0, 1.0); // places may be missing there
    return (2 + share) / (2 - share);
}

// Samples that are clipped stay so.
void change_row(const _tag_RAWImage& frame, int y, float less, float gain) {
    const int clipped = static_cast<int>(clipped_level(frame.depth));
    const std::uint32_t* black = &frame.black_level[y % 2 * 2];
    std::uint16_t* row = frame.view().row(y);
    for (int x = 0; x < frame.width; ++x) {
        const float level = static_cast<float>(black[x % 2]);
        const float even = (static_cast<float>(row[x]) - level + less) * gain + level + 0.5f;
        if (row[x] < clipped) row[x] = static_cast<std::uint16_t>(std::clamp(static_cast<int>(even), 0, clipped));
    }
}

// Black moves to its mean place, but the light becomes that of the brightest frame: samples that are clipped cannot get
// darker, and the others of a lamp must not without them.
void make_even(std::span<const _tag_RAWImage> frames, std::span<const Finding> findings) {
    double offset = 0;
    for (const Finding& found : findings) offset += found.difference[0] / static_cast<double>(findings.size());
    const int height = frames[0].height;
    parallel_rows(height, frames[0].width * static_cast<int>(frames.size()), [&](int row) {
        const double y = (row + 0.5) / height;
        double brightest = 0;
        for (const Finding& found : findings) brightest = std::max(brightest, brightness(found, y));
        for (std::size_t i = 0; i < frames.size(); ++i)
            change_row(frames[i], row, static_cast<float>(offset - findings[i].difference[0]),
                       static_cast<float>(brightest / brightness(findings[i], y)));
    });
}

} // namespace

bool level_frames(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks) {
    const float white = static_cast<float>(white_level(frames[0].depth));
    std::vector<Finding> findings(frames.size());
    parallel_each(static_cast<int>(frames.size()) - 1, [&](int i) {
        const auto other = static_cast<std::size_t>(i) + 1;
        findings[other] = explain(compare(blocks[0], blocks[other], white));
    });
    if (std::ranges::none_of(findings, &Finding::plain)) return false;
    make_even(frames, findings);
    return true;
}

bool level_exposure(const _tag_RAWImage& darker, const BlockMeans& blocks, const _tag_RAWImage& brightest,
                    const BlockMeans& brightest_blocks) {
    constexpr std::size_t kFewest = 64; // places
    constexpr float kMostLeft = 5;      // bearable differences: fireworks that fade leave more
    constexpr double kCalm = 0.003;
    const float share = share_of_light(darker, brightest), white = static_cast<float>(white_level(darker.depth));
    if (!(share < 1)) return false;
    const std::vector<Place> places = compare_exposures(blocks, brightest_blocks, share, white);
    if (places.size() < kFewest) return false;
    const Finding found = explain(places, kCalm);
    if (!found.plain || found.left > kMostLeft || is_black(places, found)) return false;
    parallel_rows(darker.height, darker.width, [&](int row) {
        change_row(darker, row, 0, static_cast<float>(1 / brightness(found, (row + 0.5) / darker.height)));
    });
    return true;
}

} // namespace nyxe
