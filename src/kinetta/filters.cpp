#include <algorithm>
#include <cstring>

#include "base/view.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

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
