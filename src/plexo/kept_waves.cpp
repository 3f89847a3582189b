#include "plexo/kept_waves.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "registration/hand_path.h"

namespace nyxe::plexo {

using raw::at, raw::kWaves;

namespace {

constexpr int kHalf = kWaves / 2;

// What is left of a wave that runs down and across by so many periods a patch.
float left_by(const HandSteps& way, int down, int across) {
    const auto wave = [&](cv::Point2f place) {
        const float periods = static_cast<float>(across) * place.x + static_cast<float>(down) * place.y;
        return std::cos(2 * std::numbers::pi_v<float> / kWaves * periods);
    };
    float sum = 0;
    for (int i = -way.reach(); i <= way.reach(); ++i) {
        const cv::Point2f at = way.step * static_cast<float>(i), near(std::floor(at.x), std::floor(at.y));
        const cv::Point2f part = at - near; // one of them is 0
        const cv::Point2f next = near + (part.y > 0 ? cv::Point2f(0, 1) : cv::Point2f(1, 0));
        sum += way.share(i) * std::lerp(wave(near), wave(next), part.x + part.y);
    }
    return sum;
}

} // namespace

gpu::CellColours cell_colours(std::uint32_t pattern) {
    constexpr std::array<float, 3> kU = {1.772f, -0.344f, 0}, kV = {0, -0.714f, 1.402f}; // in blue, green and red
    gpu::CellColours colours;
    for (int place = 0; place < 4; ++place) {
        colours.of_u[place] = kU[static_cast<std::size_t>(colour_at(pattern, place))];
        colours.of_v[place] = kV[static_cast<std::size_t>(colour_at(pattern, place))];
    }
    return colours;
}

void KeptWaves::see_cells(const OclMem& reference, const OclMem& mean, bool of_mean, const OclMem& out) const {
    const gpu::Shape cells = {param_.halfCols, param_.halfRows, out.pitch / 4};
    env_.launch("Knl_see_cells", "see_cells", {cells.cols, cells.rows}, {64, 4}, reference, mean,
                shape_of(reference, 3), cell_colours(param_.pattern), of_mean ? 1 : 0, out, cells);
}

void KeptWaves::begin(const OclMem& reference, const OclMem& mean, int frames) {
    begun_ = true;
    mean_ = OclMem::OclMemCreate(env_, cells_.rows, cells_.cols, Elem::kI16);
    see_cells(reference, mean, frames > 1, mean_);
    frames_ = frames;
    for (raw::WaveTable* table : {&once_, &twice_})
        for (auto& row : *table) row.fill(static_cast<float>(frames - 1));
}

void KeptWaves::see_reference(const OclMem& reference) const { see_cells(reference, reference, false, cells_); }

void KeptWaves::add(cv::Point2f way) {
    const HandSteps steps(way);
    raw::each_wave([&](int down, int across) {
        const float left = left_by(steps, down, across);
        at(once_, down, across) += left;
        at(twice_, down, across) += left * left;
    });
    const gpu::Shape shape = {4 * param_.halfCols, param_.halfRows, mean_.pitch};
    env_.launch("Knl_keep", "keep", {(shape.cols + 7) / 8, shape.rows}, {32, 16}, cells_, mean_, shape,
                as_argument(steps), ++frames_);
}

// Whether the frames show about as much as the ways of the hand leave. They show less when the scene itself moved.
bool KeptWaves::explains(const raw::WaveTable& shown) const {
    constexpr float kMost = 0.7f;
    constexpr int kSlow = 4, kFast = 36; // periods a patch, squared: such waves are clear, and blur weakens them
    const auto others = static_cast<float>(frames_ - 1);
    float found = 0, expected = 0;
    raw::each_wave([&](int down, int across) {
        const int periods = down * down + across * across;
        if (periods < kSlow || periods > kFast) return;
        const float once = at(once_, down, across);
        found += once * others * at(shown, down, across);
        expected += once * once;
    });
    return found > kMost * expected;
}

KeptWaves::Best KeptWaves::best(const raw::WaveTable& shown) const {
    constexpr float kGone = 0.05f;               // once ^ 2 of a wave that blur has all but taken from every frame
    constexpr float kLeast = 0.4f, kMost = 1.1f; // beyond them it is chance
    const bool together = begun_ && explains(shown);
    Best best = {together ? mean_ : cells_, {}};
    const auto all = static_cast<float>(frames_), others = all - 1;
    for (std::size_t down = 0; down < kHalf; ++down)
        for (std::size_t i = 1; i < kWaves; ++i) {
            const float once = once_[down][i], twice = twice_[down][i];
            // The frames show less than their ways tell, as they are moved onto the reference.
            const float share = std::clamp(others * shown[down][i] * once / (once * once + kGone), kLeast, kMost);
            gpu::WaveBlur& wave = best.blur[down][i];
            wave = {1 - shown[down][i], 1, 1};
            if (together) wave = {wave.lost, (1 + share * twice) / all, (1 + twice) / (all * all)};
        }
    return best;
}

} // namespace nyxe::plexo
