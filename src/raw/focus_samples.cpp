#include "raw/focus_samples.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "base/median.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kPeriod = 64; // a multiple of all patterns in use, in both directions
constexpr int kPlaces = kPeriod * kPeriod;

// By which share the samples of each place differ from their neighbours of the same colour: over the whole frame what
// the scene shows evens out.
std::vector<float> differences(const _tag_RAWImage& frame) {
    constexpr int kEnough = 100; // samples of a place
    constexpr int kRows = 12;    // that are read of it, in large frames
    const std::uint32_t* black = frame.black_level;
    const int dark = static_cast<int>(*std::max_element(black, black + 4)), white = 1 << frame.depth;
    const int least = 4 * (dark + white / 64), most = 4 * (white - white / 8); // noise and clipped samples tell nothing
    const int step = kPeriod * std::max(frame.height / kPeriod / kRows, 2);
    std::vector<float> shares(kPlaces);
    parallel_each(kPeriod, [&](int down) {
        int count[kPeriod] = {}, more[kPeriod] = {}, light[kPeriod] = {};
        for (int y = down < 2 ? down + kPeriod : down; y + 2 < frame.height; y += step) {
            const std::uint16_t *above = frame.view().row(y - 2), *row = frame.view().row(y),
                                *below = frame.view().row(y + 2);
            for (int left = kPeriod; left + kPeriod + 2 < frame.width; left += kPeriod)
                for (int i = 0; i < kPeriod; ++i) {
                    const int x = left + i, around = above[x] + below[x] + row[x - 2] + row[x + 2];
                    const int counts = around > least && around < most ? 1 : 0;
                    count[i] += counts;
                    more[i] += counts * (4 * row[x] - around);
                    light[i] += counts * (around - 4 * dark);
                }
        }
        for (int i = 0; i < kPeriod; ++i)
            if (count[i] >= kEnough)
                shares[static_cast<std::size_t>(down * kPeriod + i)] =
                    static_cast<float>(more[i]) / static_cast<float>(std::max(light[i], 1));
    });
    return shares;
}

// Which places are plainly darker than all others. Most patterns repeat more often: then several places tell.
std::vector<std::uint8_t> darker_places(const _tag_RAWImage& frame) {
    constexpr float kLeast = 0.06f, kSure = 8; // deviations
    const std::vector<float> shares = differences(frame);
    std::vector<std::uint8_t> found(kPlaces);
    if (std::ranges::count(shares, 0.0f) > kPlaces / 4) return found; // it is too dark to tell
    for (const int period : {kPeriod, kPeriod / 2, kPeriod / 4}) {
        const auto place = [&](int i) {
            return static_cast<std::size_t>(i / kPeriod % period * period + i % kPeriod % period);
        };
        std::vector<float> means(static_cast<std::size_t>(period * period)), sizes;
        for (int i = 0; i < kPlaces; ++i)
            means[place(i)] += shares[static_cast<std::size_t>(i)] * static_cast<float>(period * period) / kPlaces;
        for (const float mean : means) sizes.push_back(std::abs(mean));
        const float limit = std::max(kLeast, kSure * 1.4826f * median(sizes));
        for (std::size_t i = 0; i < shares.size(); ++i) { // half of the places may be of another pattern
            const float mean = means[place(static_cast<int>(i))];
            found[i] |= mean < -limit && shares[i] < mean / 2;
        }
    }
    return found;
}

// Along the way on which the neighbours differ less. Those that serve the autofocus too are none.
class Mender {
public:
    explicit Mender(const std::vector<std::uint8_t>& darker) : darker_(darker) {}

    bool at(int x, int y) const { return darker_[static_cast<std::size_t>(y % kPeriod * kPeriod + x % kPeriod)] != 0; }

    void mend(View<std::uint16_t> samples, int x, int y) const {
        const bool level = !at(x - 2, y) && !at(x + 2, y), upright = !at(x, y - 2) && !at(x, y + 2);
        if (!level && !upright) return;
        struct Pair {
            int first = 0, second = 0;
            int difference() const { return std::abs(first - second); }
        };
        Pair beside, above_below; // of which only those are read that no other thread mends
        if (level) beside = {samples.at(x - 2, y), samples.at(x + 2, y)};
        if (upright) above_below = {samples.at(x, y - 2), samples.at(x, y + 2)};
        const bool along = level && (!upright || beside.difference() < above_below.difference());
        const Pair& nearest = along ? beside : above_below;
        samples.row(y)[x] = static_cast<std::uint16_t>((nearest.first + nearest.second) / 2);
    }

private:
    const std::vector<std::uint8_t>& darker_;
};

} // namespace

int mend_focus_samples(std::span<const _tag_RAWImage> frames) {
    constexpr int kFewest = 4, kMost = kPlaces / 8;
    if (frames.size() < 2) return 0;
    std::vector<std::uint8_t> darker = darker_places(frames.back());
    if (std::ranges::count(darker, 1) == 0) return 0;
    const std::vector<std::uint8_t> before = darker_places(frames[frames.size() - 2]); // the hand has moved since
    for (std::size_t i = 0; i < darker.size(); ++i) darker[i] &= before[i];
    const int count = static_cast<int>(std::ranges::count(darker, 1));
    if (count < kFewest || count > kMost) return 0;

    const Mender mender(darker);
    for (const _tag_RAWImage& frame : frames)
        parallel_rows(frame.height - 4, frame.width, [&](int row) {
            const int y = row + 2;
            const auto places = darker.begin() + y % kPeriod * kPeriod;
            if (std::find(places, places + kPeriod, 1) == places + kPeriod) return;
            for (int x = 2; x + 2 < frame.width; ++x)
                if (mender.at(x, y)) mender.mend(frame.view(), x, y);
        });
    return count;
}

} // namespace nyxe
