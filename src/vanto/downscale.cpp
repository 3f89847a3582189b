#include "vanto/downscale.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>
#include <span>

#include "base/ovlx_image.h"
#include "base/parallel.h"
#include "base/view.h"

namespace nyxe::vanto {

namespace {

// Where a component of a camera picture lies, and how many pixels share a sample of it.
struct Component {
    int plane;
    int first; // byte of the row
    int step;  // bytes from one sample to the next
    int wide;
    int high;
    int odd_beside = 0;       // the sample that is mixed in at odd columns when nothing gets smaller: -1 for the one
    int even_beside = 0;      // to the left; and at even ones
    bool upper_alone = false; // of the two rows of a pair of pixels
};

struct Layout {
    std::uint32_t format;
    std::array<Component, 3> components;
};

constexpr std::uint32_t kPacked = 0x501; // luma, first, luma, second

constexpr Layout kLayouts[] = {
    {kPacked, {{{0, 0, 2, 1, 1}, {0, 1, 4, 2, 1, 1, 0}, {0, 3, 4, 2, 1, 0, -1}}}},
    {0x601, {{{0, 0, 1, 1, 1}, {1, 0, 1, 2, 2, -1, 0}, {2, 0, 1, 2, 2, 0, -1}}}},
    {0x603, {{{0, 0, 1, 1, 1}, {1, 0, 1, 2, 1, -1, 0}, {2, 0, 1, 2, 1, 0, -1}}}},
    {0x801, {{{0, 0, 1, 1, 1}, {1, 0, 2, 2, 2, -1, 0}, {1, 1, 2, 2, 2, 0, -1}}}},
    {0x802, {{{0, 0, 1, 1, 1}, {1, 1, 2, 2, 2, -1, 0}, {1, 0, 2, 2, 2, 0, -1}}}},
    {0x803, {{{0, 0, 1, 1, 1}, {1, 0, 2, 2, 1, -1, 0, true}, {1, 1, 2, 2, 1, 0, -1, true}}}}};

// The rows and the columns of a block that are looked at.
std::span<const int> places(int factor, bool all_of_three = false) {
    static constexpr int kClose[] = {0, 1, 2}, kTwo[] = {0, 2}, kThree[] = {0, 2, 4}, kWide[] = {0, 3, 6};
    if (factor == 1) return std::span(kClose, 1);
    if (factor == 2) return std::span(kClose, 2);
    if (factor == 3 && all_of_three) return kClose;
    return factor <= 4 ? std::span<const int>(kTwo) : factor <= 6 ? kThree : kWide;
}

class Reader {
public:
    Reader(const OvlxImage& source, const Component& from) : source_(source), from_(from) {}

    int at(int x, int y) const { return row(y)[x / from_.wide * from_.step]; }

    // For pictures that keep their size: between two samples lies their mean.
    int between(int x, int y) const {
        const int own = x / from_.wide, beside = own + (x % 2 == 0 ? from_.even_beside : from_.odd_beside);
        const int last = (source_.width - 1) / from_.wide;
        return (row(y)[own * from_.step] + row(y)[std::clamp(beside, 0, last) * from_.step]) / 2;
    }

private:
    const std::uint8_t* row(int y) const {
        return source_.planes[from_.plane] + std::ptrdiff_t{y / from_.high} * source_.pitches[from_.plane] +
               from_.first;
    }

    const OvlxImage& source_;
    const Component& from_;
};

void reduce(const OvlxImage& source, const Component& from, View<std::uint8_t> to, int factor) {
    const Reader samples(source, from);
    const std::span<const int> across = places(factor, source.pixelFormat == kPacked);
    const std::span<const int> down = places(factor == 2 && from.upper_alone ? 1 : factor);
    const int count = static_cast<int>(across.size() * down.size());
    parallel_rows(to.height(), count * to.width(), [&](int y) {
        std::uint8_t* out = to.row(y);
        for (int x = 0; x < to.width(); ++x) {
            int sum = 0;
            for (const int row : down)
                for (const int column : across)
                    sum += factor == 1 ? samples.between(x, y) : samples.at(factor * x + column, factor * y + row);
            out[x] = static_cast<std::uint8_t>(sum / count);
        }
    });
}

} // namespace

int DownscaleImageByFactor(const OvlxImage& source, const OvlxImage& target, int factor) {
    if (factor < 1 || factor > 8) return KEL_NYXE_ERR_INVALID_PARAM;
    const auto* layout = std::find_if(std::begin(kLayouts), std::end(kLayouts),
                                      [&](const Layout& known) { return known.format == source.pixelFormat; });
    if (layout == std::end(kLayouts)) return kUnsupportedFormat;
    const int width = source.width / (2 * factor) * 2, height = source.height / (2 * factor) * 2;
    for (std::size_t i = 0; i < 3; ++i)
        reduce(source, layout->components[i], {target.planes[i], width, height, target.pitches[i]}, factor);
    return KEL_NYXE_OK;
}

} // namespace nyxe::vanto
