// Every target pixel is the truncated mean of the source pixels that it covers.
#include <algorithm>
#include <cstddef>

#include "base/buffer.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

// Where the range of each target sample begins, the source's end behind the last. Reduced, the ranges start one sample
// late, so that the first one counts nowhere; at equal size every sample is its own range.
Buffer<int> bounds(int source, int target) {
    Buffer<int> starts(static_cast<std::size_t>(target) + 1);
    if (!starts) return starts;
    const double scale = static_cast<double>(source) / target;
    const int late = source == target ? 0 : 1;
    for (int i = 0; i < target; ++i) starts[i] = static_cast<int>(i * scale) + late;
    starts[target] = source;
    return starts;
}

// Adds up rows, then ranges of the sums: one pass over the source, whatever the reduction.
template <int kChannels> class Means {
public:
    explicit Means(int width) : width_(width), sums_(static_cast<std::size_t>(width) * kChannels) {}

    explicit operator bool() const { return static_cast<bool>(sums_); }

    void add_rows(const std::uint8_t* plane, std::ptrdiff_t pitch, int first, int end) {
        std::fill(sums_.begin(), sums_.end(), 0u);
        rows_ = end - first;
        const int samples = kChannels * width_;
        std::uint32_t* sums = sums_.data();
        for (int y = first; y < end; ++y) {
            const std::uint8_t* row = plane + pitch * y;
            for (int i = 0; i < samples; ++i) sums[i] += row[i];
        }
    }

    void write(int first, int end, std::uint8_t* pixel) const {
        const auto count = static_cast<std::uint64_t>(end - first) * static_cast<std::uint64_t>(rows_);
        for (int c = 0; c < kChannels; ++c) {
            std::uint64_t sum = 0;
            for (int x = first; x < end; ++x) sum += sums_[kChannels * x + c];
            pixel[c] = static_cast<std::uint8_t>(sum / count);
        }
    }

private:
    int width_;
    int rows_ = 0;
    Buffer<std::uint32_t> sums_;
};

} // namespace

std::int32_t kinetta_Resize_C(const OvlxImage* source, const OvlxImage* target) {
    if (source == nullptr || target == nullptr || source->planes[0] == nullptr || target->planes[0] == nullptr)
        return kImageMissing;
    if (target->width < 1 || target->height < 1 || target->width > source->width || target->height > source->height)
        return kImageRefused;
    const Buffer<int> columns = bounds(source->width, target->width);
    const Buffer<int> rows = bounds(source->height, target->height);
    Means<3> means(source->width);
    if (!columns || !rows || !means) return KEL_NYXE_ERR_NO_MEMORY;
    for (int y = 0; y < target->height; ++y) {
        means.add_rows(source->planes[0], source->pitches[0], rows[y], rows[y + 1]);
        std::uint8_t* out = target->planes[0] + std::ptrdiff_t{target->pitches[0]} * y;
        for (int x = 0; x < target->width; ++x) means.write(columns[x], columns[x + 1], out + 3 * x);
    }
    return 0;
}

std::int32_t kinetta_ResizeYuv802(const OvlxImage* source, const OvlxImage* target) {
    if (source == nullptr || target == nullptr) return kImageMissing;
    if (source->pixelFormat != kPixelsNv21 || target->pixelFormat != kPixelsNv21) return kImageRefused;
    if (target->height >= source->height || target->width >= source->width) return kImageRefused;
    if (target->width < 1 || target->height < 1) return kImageRefused;
    const Buffer<int> columns = bounds(source->width, target->width);
    const Buffer<int> rows = bounds(source->height, target->height);
    const int pairs = source->width / 2;
    Means<1> luma(source->width);
    Means<2> chroma(pairs);
    if (!columns || !rows || !luma || !chroma) return KEL_NYXE_ERR_NO_MEMORY;
    for (int y = 0; y < target->height; ++y) {
        luma.add_rows(source->planes[0], source->pitches[0], rows[y], rows[y + 1]);
        std::uint8_t* out = target->planes[0] + std::ptrdiff_t{target->pitches[0]} * y;
        for (int x = 0; x < target->width; ++x) luma.write(columns[x], columns[x + 1], out + x);
        if (y % 2 != 0) continue;
        // A chroma row takes the range of its first luma row, and at least one row of it.
        const int top = std::min(rows[y] / 2, source->height / 2 - 1);
        chroma.add_rows(source->planes[1], chroma_pitch(*source), top, std::max(rows[y + 1] / 2, top + 1));
        out = target->planes[1] + std::ptrdiff_t{chroma_pitch(*target)} * (y / 2);
        for (int x = 0; x + 2 <= target->width; x += 2) {
            const int left = std::min(columns[x] / 2, pairs - 1);
            chroma.write(left, std::clamp(columns[x + 2] / 2, left + 1, pairs), out + x);
        }
    }
    return 0;
}

} // namespace nyxe
