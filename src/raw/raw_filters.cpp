/*
 * Smooths Bayer samples towards a mean of neighbours of the same colour. Each filter first copies
 * the frame to `work`, then takes neighbours from the copy and writes to the frame, so that rows
 * can run in parallel and no result depends on samples already changed. The green filters share
 * one loop and differ in mean, threshold and mask; the denoiser visits all colours. Samples within
 * the margin of the edges stay as they are, which keeps the neighbours inside the frame.
 */
#include "raw/raw_filters.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kMaskedThreshold = 32;

// The part of a difference beyond the threshold.
constexpr int soft_threshold(int difference, int threshold) {
    // With a threshold of 32, a difference of 40 leaves 8, -40 leaves -8 and 20 leaves 0. The
    // threshold must not be negative, or differences would grow.
    if (difference > threshold) return difference - threshold;
    if (difference < -threshold) return difference + threshold;
    return 0;
}

// A sample with access to its neighbours.
struct Neighbourhood {
    const std::uint16_t* centre;
    std::ptrdiff_t pitch; // in samples

    int at(int dx, int dy) const { return centre[dy * pitch + dx]; }
    // Around a green sample these are the greens of the other kind of row, while those of cross()
    // are of its own kind. Around red or blue they have the wrong colour; only cross() fits there.
    int diagonals() const { return at(-1, -1) + at(1, -1) + at(-1, 1) + at(1, 1); }
    int cross() const { return at(-2, 0) + at(2, 0) + at(0, -2) + at(0, 2); }
    int with_diagonals() const { return (diagonals() + 4 * at(0, 0)) >> 3; }
    int with_cross() const { return (cross() + 4 * at(0, 0)) >> 3; }
    int around() const { return (diagonals() + cross()) >> 3; }
};

Neighbourhood neighbourhood(const View<const std::uint16_t>& frame, int x, int y) {
    return {frame.row(y) + x, frame.pitch() / 2};
}

std::uint16_t toward(int mean, int sample, int threshold, int white) {
    return static_cast<std::uint16_t>(std::clamp(mean + soft_threshold(sample - mean, threshold), 0, white));
}

// The parity of x + y at green samples.
int green_parity(int bayer) { return bayer == ZBP_RGGB || bayer == ZBP_BGGR ? 1 : 0; }

// Calls correct(out, x, y, neighbourhood) for every green sample at least `margin` from the frame's edges.
template <class Correct> void for_each_green(cv::Mat& frame, cv::Mat& work, int bayer, int margin, Correct&& correct) {
    // A frame too small for its margins is still copied to `work`, but nothing in it changes.
    const auto to = view_of<std::uint16_t>(frame);
    work.create(frame.size(), CV_16UC1);
    copy_plane(to, view_of<std::uint16_t>(work));
    const auto from = view_of<const std::uint16_t>(work);
    const int parity = green_parity(bayer);
    parallel_rows(std::max(frame.rows - 2 * margin, 0), frame.cols, [&](int inner) {
        const int y = margin + inner;
        std::uint16_t* out = to.row(y);
        // Starts at the first green sample of the row: for margin 5, y = 5 and parity 1 that is x
        // = 6, as 6 + 5 is odd.
        for (int x = margin + (margin + y + parity) % 2; x < frame.cols - margin; x += 2)
            correct(out[x], x, y, neighbourhood(from, x, y));
    });
}

} // namespace

cv::Mat soften_mask(const cv::Mat& mask, int side, cv::Size size) {
    cv::Mat soft;
    // `side` counts pixels of the mask as given, so enlarging widens the soft edge too.
    cv::boxFilter(mask, soft, CV_8U, {side, side});
    cv::resize(soft, soft, size, 0, 0, cv::INTER_LINEAR);
    return soft;
}

void raw_GIC(cv::Mat& frame, cv::Mat& work, int threshold, int bits, int bayer, GreenNeighbours neighbours) {
    const int white = static_cast<int>(white_level(bits));
    const bool wide = neighbours == GreenNeighbours::kWide;
    for_each_green(frame, work, bayer, wide ? 5 : 1, [&](std::uint16_t& sample, int, int, const Neighbourhood& near) {
        sample = toward(wide ? near.around() : near.with_diagonals(), sample, threshold, white);
    });
}

void raw_GIC(cv::Mat& frame, cv::Mat& work, const cv::Mat& mask, int bits, int bayer) {
    const int white = static_cast<int>(white_level(bits));
    const int scale = mask.cols == frame.cols ? 1 : 2;
    const auto marked = view_of<const std::uint8_t>(mask);
    for_each_green(frame, work, bayer, 5, [&](std::uint16_t& sample, int x, int y, const Neighbourhood& near) {
        // A mask of half the size has one pixel for each Bayer cell. Any value but 0 counts in
        // full, even the faint rim of a softened mask.
        if (marked.at(x / scale, y / scale) != 0) sample = toward(near.around(), sample, kMaskedThreshold, white);
    });
}

void fastRawDenoise(cv::Mat& frame, cv::Mat& work, float strength, int bits, int bayer) {
    constexpr int kMargin = 2;
    frame.copyTo(work);
    const auto to = view_of<std::uint16_t>(frame);
    const auto from = view_of<const std::uint16_t>(work);
    const int white = static_cast<int>(white_level(bits));
    // Fixed point with 8 bits: a strength of 0.125 gives 32, and a mean of 1000 then a threshold
    // of 125. As the factor fits 16 bits with sign, its product with a 16-bit mean still fits an
    // int.
    const int factor = truncate<std::int16_t>(strength * 256.0f);
    const int parity = green_parity(bayer);
    parallel_rows(std::max(frame.rows - 2 * kMargin, 0), frame.cols, [&](int inner) {
        const int y = kMargin + inner;
        std::uint16_t* out = to.row(y);
        for (int x = kMargin; x < frame.cols - kMargin; ++x) {
            const Neighbourhood near = neighbourhood(from, x, y);
            const int mean = (x + y) % 2 == parity ? near.with_diagonals() : near.with_cross();
            out[x] = toward(mean, out[x], (mean * factor) >> 8, white);
        }
    });
}

} // namespace nyxe
