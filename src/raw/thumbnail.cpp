/*
 * Shrinks Bayer frames to small 8-bit pictures and measures such pictures. For the two colour
 * thumbnails, CellSums adds up a band of four sample rows; each pixel then passes black level,
 * white balance, a brightening for one of the two, an optional colour matrix and the tone table.
 * Between these steps a colour is held in 10 bits and clipped again after each, because it ends as
 * an index into the table. The gray thumbnail goes straight from a pair of greens to a byte. The
 * last two functions take finished 8-bit images.
 */
#include "raw/thumbnail.h"

#include <algorithm>
#include <vector>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "raw/display_colours.h"

namespace nyxe {

namespace {

constexpr int kWhite = 1023;

struct Rgb {
    int r, g, b;
};

// A row of the matrix can give less than 0 or more than white, so each result is clipped to the
// range that store_bgr needs.
Rgb display_colours(Rgb c) {
    const auto shown = [&](const float(&row)[3]) {
        const float value =
            row[0] * static_cast<float>(c.r) + row[1] * static_cast<float>(c.g) + row[2] * static_cast<float>(c.b);
        return std::clamp(static_cast<int>(value), 0, kWhite);
    };
    return {shown(raw::kDisplayColours[0]), shown(raw::kDisplayColours[1]), shown(raw::kDisplayColours[2])};
}

// Blue comes first, as is usual in OpenCV. Components must lie in 0 to kWhite: the cast would turn
// a negative one into a huge index.
void store_bgr(Rgb c, const ToneTable& tone, std::uint8_t* pixel) {
    pixel[0] = static_cast<std::uint8_t>(tone[static_cast<std::size_t>(c.b)] >> 6);
    pixel[1] = static_cast<std::uint8_t>(tone[static_cast<std::size_t>(c.g)] >> 6);
    pixel[2] = static_cast<std::uint8_t>(tone[static_cast<std::size_t>(c.r)] >> 6);
}

// Sums of the four positions of the Bayer cell over 4 x 4 samples, for one row of thumbnail pixels.
class CellSums {
public:
    explicit CellSums(int pixels) : even_(static_cast<std::size_t>(4 * pixels)), odd_(even_.size()) {}

    void load(const View<const std::uint16_t>& frame, int y) {
        add(frame.row(4 * y), frame.row(4 * y + 2), even_);
        add(frame.row(4 * y + 1), frame.row(4 * y + 3), odd_);
    }

    // Top left, top right, bottom left and bottom right of the Bayer cell, each a sum of four
    // samples. For x = 1 the top left one adds columns 4 and 6 of the band's rows 0 and 2.
    std::array<int, 4> at(int x) const {
        const std::int32_t* even = &even_[static_cast<std::size_t>(4 * x)];
        const std::int32_t* odd = &odd_[static_cast<std::size_t>(4 * x)];
        return {even[0] + even[2], even[1] + even[3], odd[0] + odd[2], odd[1] + odd[3]};
    }

private:
    static void add(const std::uint16_t* a, const std::uint16_t* b, std::vector<std::int32_t>& sums) {
        for (std::size_t x = 0; x < sums.size(); ++x) sums[x] = a[x] + b[x];
    }

    // Must stay declared before odd_, which takes its size from it in the constructor.
    std::vector<std::int32_t> even_;
    std::vector<std::int32_t> odd_;
};

} // namespace

void split_raw_bgr_down4(const cv::Mat& frame, cv::Mat& scaled, cv::Mat& plain, int bayer, const ThumbnailLook& look) {
    const int src_h = frame.rows;
    const int src_w = frame.cols;
    const int dst_h = scaled.rows;
    const int dst_w = scaled.cols;
    QV_ASSERT(src_h >= (4 * dst_h));
    QV_ASSERT(src_w >= (4 * dst_w));
    QV_ASSERT(scaled.type() == CV_8UC3 && plain.type() == CV_8UC3 && plain.size() == scaled.size());
    QV_ASSERT(is_bayer_order(bayer));

    const auto samples = view_of<const std::uint16_t>(frame);
    const std::array<int, 4> at = bayer_positions(bayer);
    const auto q8 = [](float gain) { return truncate<std::int32_t>(usable_gain(gain) * 256.0f); };
    const std::int64_t gains[3] = {q8(look.wb_gains[0]), q8(look.wb_gains[1]), q8(look.wb_gains[2])};
    const std::int64_t brightness = q8(look.brightness);
    // A 10-bit average of `count` samples.
    const auto average = [&](int sum, int count, std::int64_t gain) {
        const std::int64_t above = sum - static_cast<std::int64_t>(look.black) * count;
        // The shift does three things at once: 2 bits for the mean of four, bits - 10 to reach 10
        // bits, and 8 for the gain in 1/256. Eight samples need one more. With 14 bits, black 0
        // and gain 1, four samples of 8192 give 32768 * 256 >> 14 = 512. Sums below black turn
        // negative and end at 0.
        return static_cast<int>(std::clamp<std::int64_t>((above * gain) >> (look.bits + (count == 8)), 0, kWhite));
    };
    const auto brighten = [&](int value) {
        return static_cast<int>(std::min<std::int64_t>((value * brightness) >> 8, kWhite));
    };

    const ToneTable& tone = dro_gamma_lut();
    parallel_ranges(dst_h, 16, [&](int begin, int end) {
        // Each range fills its own buffers, as load overwrites them for every row.
        CellSums cells(dst_w);
        for (int y = begin; y < end; ++y) {
            cells.load(samples, y);
            auto* bright_row = scaled.ptr<std::uint8_t>(y);
            auto* row = plain.ptr<std::uint8_t>(y);
            for (int x = 0; x < dst_w; ++x) {
                const std::array<int, 4> sums = cells.at(x);
                const auto sum = [&](int channel) {
                    return sums[static_cast<std::size_t>(at[static_cast<std::size_t>(channel)])];
                };
                Rgb colour = {average(sum(kRed), 4, gains[0]),
                              average(sum(kGreenOnRed) + sum(kGreenOnBlue), 8, gains[1]),
                              average(sum(kBlue), 4, gains[2])};
                // Taken from the balanced colour before the matrix replaces it; otherwise the
                // matrix would be applied twice.
                Rgb bright = {brighten(colour.r), brighten(colour.g), brighten(colour.b)};
                if (look.colour_matrix) {
                    colour = display_colours(colour);
                    bright = display_colours(bright);
                }
                store_bgr(bright, tone, bright_row + 3 * x);
                store_bgr(colour, tone, row + 3 * x);
            }
        }
    });
}

void RAWImage_G_downsample(const _tag_RAWImage& frame, cv::Mat& gray) {
    // Two greens add up to depth + 1 bits, of which 8 shall remain. At depth 10 the shift is 3:
    // greens of 512 with black 64 each give 896 >> 3 = 112.
    const int shift = frame.depth - 7;
    QV_ASSERT(shift >= 0);
    QV_ASSERT(is_bayer_order(frame.bayer));
    ensure_mat(gray, frame.height / 2, frame.width / 2, CV_8UC1);
    const std::array<int, 4> at = bayer_positions(frame.bayer);
    // The greens are at positions 0 and 3 or at 1 and 2, so the smaller number is the column of
    // the green in the even row, and the odd row has its green in the other column.
    const int even = std::min(at[kGreenOnRed], at[kGreenOnBlue]);
    const int odd = 1 - even;
    // A whole number, so 1.4 counts as 1. The upper limit keeps the product below in an int:
    // 131070 * 16384 is just under 2^31.
    const int gain = std::clamp(round_half_away<int>(usable_gain(frame.ispGain)), 1, 1 << 14);
    const int black = static_cast<int>(frame.black_level[at[kGreenOnRed]] + frame.black_level[at[kGreenOnBlue]]);
    const auto samples = frame.view();
    parallel_rows(gray.rows, 4 * gray.cols, [&](int y) {
        const std::uint16_t* upper = samples.row(2 * y) + even;
        const std::uint16_t* lower = samples.row(2 * y + 1) + odd;
        auto* out = gray.ptr<std::uint8_t>(y);
        for (int x = 0; x < gray.cols; ++x) {
            const int value = std::max(upper[2 * x] + lower[2 * x] - black, 0);
            out[x] = static_cast<std::uint8_t>(std::min((value * gain) >> shift, 255));
        }
    });
}

int calcImg_Lum(const cv::Mat& image) {
    QV_ASSERT(image.depth() == CV_8U);
    if (image.empty()) return 0;
    std::int64_t sum = 0;
    for (int y = 0; y < image.rows; ++y) {
        const auto* row = image.ptr<std::uint8_t>(y);
        // 32 bits hold a row of up to 16843009 white pixels; only the total needs 64.
        std::uint32_t line = 0;
        for (int x = 0; x < image.cols; ++x) line += row[x];
        sum += line;
    }
    return static_cast<int>(sum / (static_cast<std::int64_t>(image.rows) * image.cols));
}

void cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst) {
    QV_ASSERT(!src.empty());
    QV_ASSERT(src.type() == CV_8UC3);
    // Keeps the memory of a dst that already has this size and type.
    dst.create(src.size(), CV_8UC1);
    parallel_rows(src.rows, src.cols, [&](int y) {
        const auto* in = src.ptr<std::uint8_t>(y);
        auto* out = dst.ptr<std::uint8_t>(y);
        for (int x = 0; x < src.cols; ++x) out[x] = std::max({in[3 * x], in[3 * x + 1], in[3 * x + 2]});
    });
}

} // namespace nyxe
