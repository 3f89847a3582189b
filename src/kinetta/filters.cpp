#include <algorithm>
#include <cstring>

#include "base/view.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

// The sum of 2 x radius + 1 samples around each one, edges repeated.
void sum_along_row(const std::uint8_t* row, int width, int radius, std::uint16_t* sums) {
    const auto add = [&](int x, int sum) {
        sum += row[std::min(x + radius, width - 1)] - row[std::max(x - radius - 1, 0)];
        sums[x] = static_cast<std::uint16_t>(sum);
        return sum;
    };
    int sum = row[0] * radius;
    for (int i = 0; i <= radius; ++i) sum += row[std::min(i, width - 1)];
    sums[0] = static_cast<std::uint16_t>(sum);
    if (radius > 1) {
        for (int x = 1; x < width; ++x) sum = add(x, sum);
        return;
    }
    // Three samples are quicker added anew, many sums at once.
    for (int x = 1; x < width - 1; ++x) sums[x] = static_cast<std::uint16_t>(row[x - 1] + row[x] + row[x + 1]);
    add(width - 1, sums[width - 2]);
}

template <class Pick>
std::int32_t pick_3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, int width, int height,
                      Pick&& pick) {
    if (source == nullptr || target == nullptr || work == nullptr) return kImageMissing;
    if (width < 2 || height < 2) return kImageRefused;
    const View<const std::uint8_t> from(source, width, height);
    const View<std::uint8_t> between(work, width, height);
    const View<std::uint8_t> to(target, width, height);
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* in = from.row(y);
        std::uint8_t* out = between.row(y);
        out[0] = pick(in[0], in[1]);
        for (int x = 1; x < width - 1; ++x) out[x] = pick(pick(in[x - 1], in[x]), in[x + 1]);
        out[width - 1] = pick(in[width - 2], in[width - 1]);
    }
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* above = between.row(std::max(y - 1, 0));
        const std::uint8_t* in = between.row(y);
        const std::uint8_t* below = between.row(std::min(y + 1, height - 1));
        std::uint8_t* out = to.row(y);
        for (int x = 0; x < width; ++x) out[x] = pick(pick(above[x], in[x]), below[x]);
    }
    return 0;
}

constexpr auto least = [](std::uint8_t a, std::uint8_t b) { return b < a ? b : a; };
constexpr auto most = [](std::uint8_t a, std::uint8_t b) { return a < b ? b : a; };

struct Sorted {
    std::uint8_t low, middle, high;
};

Sorted sort(std::uint8_t a, std::uint8_t b, std::uint8_t c) {
    const std::uint8_t low = least(a, b);
    const std::uint8_t high = most(a, b);
    return {least(low, c), most(low, least(high, c)), most(high, c)};
}

std::uint8_t binomial(int a, int b, int c, int d, int e) {
    return static_cast<std::uint8_t>((a + 4 * b + 6 * c + 4 * d + e) >> 4);
}

} // namespace

std::int32_t kinetta_BoxFilterU8(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work,
                                 std::uint32_t kernel, std::uint32_t width, std::uint32_t height, std::uint32_t pitch) {
    if (source == nullptr || target == nullptr || work == nullptr) return kImageMissing;
    if (width < 4 || height < 4 || kernel < 3 || kernel % 2 == 0) return kImageRefused;
    if (kernel > width) kernel = (width - 1) | 1u;
    if (kernel > 257) return kImageRefused; // the sums of a row have 16 bits
    const int columns = static_cast<int>(width);
    const int rows = static_cast<int>(height);
    const int radius = static_cast<int>(kernel / 2);
    const int slots = static_cast<int>(kernel);
    const std::uint32_t reciprocal = (1u << 23) / (kernel * kernel);
    auto* column_sums = reinterpret_cast<std::uint32_t*>(work);
    // The row sums of the window, the next one in place of the oldest.
    const View<std::uint16_t> ring(reinterpret_cast<std::uint16_t*>(column_sums + width), columns, slots);

    std::fill_n(column_sums, width, 0u);
    for (int i = 0; i < slots - 1; ++i) { // the window of row 0 without its last row
        const int y = std::clamp(i - radius, 0, rows - 1);
        sum_along_row(source + std::size_t{pitch} * static_cast<std::size_t>(y), columns, radius, ring.row(i));
        for (int x = 0; x < columns; ++x) column_sums[x] += ring.row(i)[x];
    }
    for (int y = 0; y < rows; ++y) {
        std::uint16_t* entering = ring.row((y + slots - 1) % slots);
        if (y + radius < rows)
            sum_along_row(source + std::size_t{pitch} * static_cast<std::size_t>(y + radius), columns, radius,
                          entering);
        else // a target over the source has changed the last row by now
            std::memcpy(entering, ring.row((y + slots - 2) % slots), sizeof(std::uint16_t) * width);
        const std::uint16_t* leaving = ring.row(y % slots);
        std::uint8_t* out = target + std::size_t{pitch} * static_cast<std::size_t>(y);
        for (int x = 0; x < columns; ++x) {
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
        if (y < 2 || y >= height - 2) {
            std::memcpy(out, from.row(y), bytes);
            continue;
        }
        const std::uint8_t* in = from.row(y);
        for (int x = 0; x < width; ++x)
            out[x] = binomial(in[x - 2 * width], in[x - width], in[x], in[x + width], in[x + 2 * width]);
    }
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* in = between.row(y);
        std::uint8_t* out = to.row(y);
        std::memcpy(out, in, bytes);
        for (int x = 2; x < width - 2; ++x) out[x] = binomial(in[x - 2], in[x - 1], in[x], in[x + 1], in[x + 2]);
    }
    return 0;
}

std::int32_t kinetta_Dilate3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                               std::int32_t height) {
    return pick_3x3(source, target, work, width, height, most);
}

std::int32_t kinetta_Erode3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                              std::int32_t height) {
    return pick_3x3(source, target, work, width, height, least);
}

std::int32_t kinetta_Median3x3(const std::uint8_t* source, std::uint8_t* target, std::int32_t width,
                               std::int32_t height) {
    if (source == nullptr || target == nullptr) return kImageMissing;
    if (width < 2 || height < 2) return kImageRefused;
    const View<const std::uint8_t> from(source, width, height);
    const View<std::uint8_t> to(target, width, height);
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* in = from.row(y);
        std::uint8_t* out = to.row(y);
        std::memcpy(out, in, static_cast<std::size_t>(width));
        if (y == 0 || y == height - 1) continue;
        const std::uint8_t* above = in - width;
        const std::uint8_t* below = in + width;
        for (int x = 1; x < width - 1; ++x) {
            const Sorted left = sort(above[x - 1], in[x - 1], below[x - 1]);
            const Sorted here = sort(above[x], in[x], below[x]);
            const Sorted right = sort(above[x + 1], in[x + 1], below[x + 1]);
            out[x] =
                sort(most(most(left.low, here.low), right.low), sort(left.middle, here.middle, right.middle).middle,
                     least(least(left.high, here.high), right.high))
                    .middle;
        }
    }
    return 0;
}

} // namespace nyxe
