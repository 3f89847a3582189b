/*
 * Neighbourhood filters on 8-bit images of one channel: box mean, 5 x 5 binomial blur, 3 x 3
 * extremes and median. Null pointers are reported before sizes are looked at. The box filter keeps
 * running sums in the caller's work buffer; the blur and the extremes build an intermediate image
 * there and write the target from it. The target may therefore start at the same address as the
 * source, but the work buffer must overlap neither.
 */
#include <algorithm>
#include <cstring>

#include <opencv2/imgproc.hpp>

#include "base/view.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

// The sum of 2 x radius + 1 samples around each one, edges repeated.
void sum_along_row(const std::uint8_t* row, int width, int radius, std::uint16_t* sums) {
    // The first pixel stands in for the `radius` samples left of the row, then come samples 0 to
    // radius. Row 1, 2, 3, 4 with radius 1 starts at 1 + 1 + 2 = 4; the next sum adds 3 and drops
    // 1, giving 6.
    int sum = row[0] * radius;
    for (int i = 0; i <= radius; ++i) sum += row[std::min(i, width - 1)];
    sums[0] = static_cast<std::uint16_t>(sum);
    for (int x = 1; x < width; ++x) {
        sum += row[std::min(x + radius, width - 1)] - row[std::max(x - radius - 1, 0)];
        sums[x] = static_cast<std::uint16_t>(sum);
    }
}

std::int32_t extremes_3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, int width, int height,
                          cv::MorphTypes which) {
    if (source == nullptr || target == nullptr || work == nullptr) return kImageMissing;
    if (width < 2 || height < 2) return kImageRefused;
    const cv::Mat from(height, width, CV_8UC1, const_cast<std::uint8_t*>(source)); // only read
    // Both headers wrap the callers' memory. As size and type already match, OpenCV writes there
    // and does not allocate.
    cv::Mat between(height, width, CV_8UC1, work), to(height, width, CV_8UC1, target);
    // An empty kernel means a 3 x 3 square, and with the default border pixels outside the image
    // have no influence.
    cv::morphologyEx(from, between, which, {}); // the target may be the source
    between.copyTo(to);
    return 0;
}

// The weights 1, 4, 6, 4, 1 add up to 16, so the shift by 4 normalises and rounds down: 0, 0, 0,
// 160, 160 gives 800 >> 4 = 50.
std::uint8_t binomial(int a, int b, int c, int d, int e) {
    return static_cast<std::uint8_t>((a + 4 * b + 6 * c + 4 * d + e) >> 4);
}

} // namespace

std::int32_t kinetta_BoxFilterU8(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work,
                                 std::uint32_t kernel, std::uint32_t width, std::uint32_t height, std::uint32_t pitch) {
    if (source == nullptr || target == nullptr || work == nullptr) return kImageMissing;
    if (width < 4 || height < 4 || kernel < 3 || kernel % 2 == 0) return kImageRefused;
    // The largest odd number that does not exceed the width: 4 gives 3, 5 gives 5. The height
    // needs no such limit, because rows past the edge are repeated.
    if (kernel > width) kernel = (width - 1) | 1u;
    // 257 x 255 = 65535 is the largest sum that still fits.
    if (kernel > 257) return kImageRefused; // the sums of a row have 16 bits
    const int columns = static_cast<int>(width);
    const int rows = static_cast<int>(height);
    const int radius = static_cast<int>(kernel / 2);
    const int slots = static_cast<int>(kernel);
    // Replaces a division per pixel. A window sums to at most 255 x kernel x kernel, so its
    // product with this stays within 255 x 2^23 and below 2^32.
    const std::uint32_t reciprocal = (1u << 23) / (kernel * kernel);
    // The buffer holds one 32-bit sum per column and then `kernel` rows of 16-bit sums, (4 + 2 x
    // kernel) x width bytes: 1400 for width 100 and kernel 5. It must be aligned for 32-bit
    // values.
    auto* column_sums = reinterpret_cast<std::uint32_t*>(work);
    // The row sums of the window, the next one in place of the oldest.
    const View<std::uint16_t> ring(reinterpret_cast<std::uint16_t*>(column_sums + width), columns, slots);

    std::fill_n(column_sums, width, 0u);
    for (int i = 0; i < slots - 1; ++i) { // the window of row 0 without its last row
        // Rows -radius to radius - 1, with those above the image replaced by row 0.
        const int y = std::clamp(i - radius, 0, rows - 1);
        sum_along_row(source + std::size_t{pitch} * static_cast<std::size_t>(y), columns, radius, ring.row(i));
        for (int x = 0; x < columns; ++x) column_sums[x] += ring.row(i)[x];
    }
    for (int y = 0; y < rows; ++y) {
        // The slot that the previous row released. With kernel 3, row 0 fills slot 2 and releases
        // slot 0, then row 1 fills slot 0 and releases slot 1.
        std::uint16_t* entering = ring.row((y + slots - 1) % slots);
        // Row y + radius is read before row y is written, and radius is at least 1, so filtering
        // in place still reads unchanged pixels. Below the image the sums entered last, those of
        // the last row, are repeated.
        if (y + radius < rows)
            sum_along_row(source + std::size_t{pitch} * static_cast<std::size_t>(y + radius), columns, radius,
                          entering);
        else // a target over the source has changed the last row by now
            std::memcpy(entering, ring.row((y + slots - 2) % slots), sizeof(std::uint16_t) * width);
        const std::uint16_t* leaving = ring.row(y % slots);
        std::uint8_t* out = target + std::size_t{pitch} * static_cast<std::size_t>(y);
        for (int x = 0; x < columns; ++x) {
            // Between rows `column_sums` covers kernel - 1 rows. The entering row completes the
            // window and the leaving one is taken off again for the next row.
            const std::uint32_t sum = column_sums[x] + entering[x];
            out[x] = static_cast<std::uint8_t>((sum * reciprocal) >> 23);
            column_sums[x] = sum - leaving[x];
        }
    }
    return 0;
}

std::int32_t kinetta_GaussianBlur5x5(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work,
                                     std::int32_t width, std::int32_t height) {
    if (source == nullptr || target == nullptr || work == nullptr) return kImageMissing;
    if (width < 2 || height < 2) return kImageRefused;
    const View<const std::uint8_t> from(source, width, height);
    const View<std::uint8_t> between(work, width, height);
    const View<std::uint8_t> to(target, width, height);
    const auto bytes = static_cast<std::size_t>(width);
    for (int y = 0; y < height; ++y) {
        std::uint8_t* out = between.row(y);
        // The outer two rows lack neighbours and skip the vertical pass, though the horizontal one
        // still smooths them. With fewer than 5 rows this applies to the whole image.
        if (y < 2 || y >= height - 2) {
            std::memcpy(out, from.row(y), bytes);
            continue;
        }
        const std::uint8_t* in = from.row(y);
        // Neighbours above and below are reached by multiples of the width, so the rows must lie
        // without padding.
        for (int x = 0; x < width; ++x)
            out[x] = binomial(in[x - 2 * width], in[x - width], in[x], in[x + width], in[x + 2 * width]);
    }
    // The target is first written here, after the vertical pass has read the whole source.
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* in = between.row(y);
        std::uint8_t* out = to.row(y);
        std::memcpy(out, in, bytes);
        // The outer two columns keep the result of the vertical pass; below a width of 5 the loop
        // does nothing.
        for (int x = 2; x < width - 2; ++x) out[x] = binomial(in[x - 2], in[x - 1], in[x], in[x + 1], in[x + 2]);
    }
    return 0;
}

std::int32_t kinetta_Dilate3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                               std::int32_t height) {
    return extremes_3x3(source, target, work, width, height, cv::MORPH_DILATE);
}

std::int32_t kinetta_Erode3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                              std::int32_t height) {
    return extremes_3x3(source, target, work, width, height, cv::MORPH_ERODE);
}

// The frame stays as it is.
std::int32_t kinetta_Median3x3(const std::uint8_t* source, std::uint8_t* target, std::int32_t width,
                               std::int32_t height) {
    if (source == nullptr || target == nullptr) return kImageMissing;
    if (width < 2 || height < 2) return kImageRefused;
    const cv::Mat from(height, width, CV_8UC1, const_cast<std::uint8_t*>(source)); // only read
    cv::Mat to(height, width, CV_8UC1, target), medians;
    from.copyTo(to);
    cv::medianBlur(from, medians, 3);
    const cv::Rect inner(1, 1, width - 2, height - 2);
    // `medians` is a separate image, so writing to the target cannot disturb the filter. A side of
    // 2 leaves no inner part, and the result is then a plain copy.
    if (!inner.empty()) medians(inner).copyTo(to(inner));
    return 0;
}

} // namespace nyxe
