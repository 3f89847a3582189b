/*
 * Resizes 8-bit images in fixed point, bilinearly for planes of one or three channels and for
 * luma, while chroma pairs are copied from a near place. A rule maps target samples to source
 * samples. Rows applies it to the columns once, keeps two horizontally interpolated source rows in
 * the caller's work buffer and blends them for each target row. Going through the target rows in
 * rising order is what lets it reuse those rows.
 */
#include <algorithm>
#include <cstddef>
#include <utility>

#include "base/view.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

// Between which two source samples a target sample lies, and how near to the second, in 1/256.
struct Place {
    // These 6 bytes per target column open the work buffer, so a further field would raise the
    // size that callers must supply. With 16-bit indices a source side can have at most 65536
    // samples.
    std::uint16_t first, second, weight;
};

// The weight comes from the unclamped position, relative to the clamped index. Left of the first
// sample it would be negative and becomes 0, so the edge sample is taken as it is.
Place place(float position, float first, float second) {
    const auto index = static_cast<int>(std::max(first, 0.0f));
    const auto weight = static_cast<int>((position - static_cast<float>(index)) * 256.0f);
    return {static_cast<std::uint16_t>(index), static_cast<std::uint16_t>(std::max(second, 0.0f)),
            static_cast<std::uint16_t>(std::max(weight, 0))};
}

// The centre of a target sample lies on the same place of the picture as in the source.
struct ByCentres {
    int source;
    float scale;

    ByCentres(int source_size, int target_size)
        : source(source_size), scale(static_cast<float>(source_size) / static_cast<float>(target_size)) {}

    // From 2 samples to 4 the scale is 0.5. Target 1 lies at 0.25: samples 0 and 1, weight 64.
    // Target 0 lies at -0.25 and takes sample 0 alone; target 3 lies at 1.25, where both
    // neighbours are sample 1.
    Place operator()(int i) const {
        const float position = (static_cast<float>(i) + 0.5f) * scale - 0.5f;
        return place(position, position, std::min(position + 1.0f, static_cast<float>(source - 1)));
    }
};

// The first and last samples lie on each other, but for a hair that keeps the second neighbour inside.
struct ByCorners {
    int source;
    float scale;

    ByCorners(int source_size, int target_size)
        : source(source_size),
          scale(target_size > 1 ? (static_cast<float>(source_size - 1) - 0.01f) / static_cast<float>(target_size - 1)
                                : 0.0f) {}

    // From 5 samples to 3 the scale is 3.99 / 2 = 1.995. Target 2 lies at 3.99, between samples 3
    // and 4 with weight 253. A source of one sample gives a slightly negative scale, and the
    // clamps in place() bring both indices and the weight to 0.
    Place operator()(int i) const {
        const float position = static_cast<float>(i) * scale;
        const float first = std::min(position, static_cast<float>(source - 2));
        return place(position, first, std::min(first + 1.0f, static_cast<float>(source - 1)));
    }
};

// Resizes row by row. A source row is interpolated along its length once, however many target rows need it.
template <int kChannels, class Rule> class Rows {
public:
    // `work` holds (6 + 4 x channels) x target width bytes.
    Rows(std::uint8_t* work, View<const std::uint8_t> source, View<std::uint8_t> target)
        : source_(source), target_(target), rule_(source.height(), target.height()),
          places_(reinterpret_cast<Place*>(work)), above_(reinterpret_cast<std::uint16_t*>(places_ + target.width())),
          below_(above_ + kChannels * target.width()) {
        // The row rule is evaluated on demand, but the columns are needed again for each source
        // row, so they are stored.
        const Rule columns(source.width(), target.width());
        for (int x = 0; x < target.width(); ++x) places_[x] = columns(x);
    }

    Place column(int x) const { return places_[x]; }
    Place row(int y) const { return rule_(y); }

    void resize(int y) {
        const Place between = row(y);
        // When enlarging, the lower row often becomes the upper one. Going from rows 0 and 1 to
        // rows 1 and 2, the swap keeps row 1 and leaves just row 2 to interpolate. The row numbers
        // must be swapped together with the pointers.
        if (between.first == held_below_ && between.first != held_above_) {
            std::swap(above_, below_);
            std::swap(held_above_, held_below_);
        }
        hold(between.first, above_, held_above_);
        hold(between.second, below_, held_below_);
        blend(above_, below_, between.weight, kChannels * target_.width(), target_.row(y));
    }

private:
    static void blend(const std::uint16_t* above, const std::uint16_t* below, std::int32_t weight, int count,
                      std::uint8_t* out) {
        // Both passes scale by 256, hence the shift by 16. Sums 32000 and 25600 with weight 128
        // give 7372800, which is 112.5 and rounds down to 112.
        for (int i = 0; i < count; ++i)
            out[i] = static_cast<std::uint8_t>(((below[i] - above[i]) * weight + above[i] * 256) >> 16);
    }

    // `held` is the member that names the row in `sums`; it has to change together with the
    // contents, or resize() would reuse the wrong row.
    void hold(int row, std::uint16_t* sums, int& held) {
        if (held == row) return;
        held = row;
        const std::uint8_t* in = source_.row(row);
        const int width = target_.width();
        for (int x = 0; x < width; ++x) {
            const Place at = places_[x];
            // The two weights add up to 256, so a sum is at most 255 x 256 = 65280 and fits 16
            // bits. Samples 100 and 200 with weight 64 give 19200 + 12800 = 32000, which is 125 x
            // 256.
            for (int c = 0; c < kChannels; ++c)
                sums[kChannels * x + c] = static_cast<std::uint16_t>(in[kChannels * at.first + c] * (256 - at.weight) +
                                                                     in[kChannels * at.second + c] * at.weight);
        }
    }

    View<const std::uint8_t> source_;
    View<std::uint8_t> target_; // widths in pixels
    Rule rule_;
    // The order of these three matters: members are initialised as declared, and each pointer is
    // computed from the one before it. All point into the caller's buffer, which must outlive the
    // object and be aligned for 16-bit values.
    Place* places_;
    std::uint16_t* above_;
    std::uint16_t* below_;
    // -1 is no row, so the first call of resize() fills both buffers.
    int held_above_ = -1;
    int held_below_ = -1;
};

template <int kChannels, class Rule>
std::int32_t resize_plane(std::uint8_t* work, std::int32_t work_size, int work_per_column,
                          View<const std::uint8_t> source, View<std::uint8_t> target) {
    if (work == nullptr || source.data() == nullptr || target.data() == nullptr) return kImageMissing;
    // The product is formed in 64 bits so that a large width cannot overflow it. An empty target
    // counts as done even if the source is empty too, which is why it is tested first.
    if (work_size < std::int64_t{work_per_column} * target.width()) return kImageRefused;
    if (target.empty()) return 0;
    if (source.empty()) return kImageRefused;
    Rows<kChannels, Rule> rows(work, source, target);
    for (int y = 0; y < target.height(); ++y) rows.resize(y);
    return 0;
}

std::int32_t resize_semi_planar(std::uint8_t* work, std::int32_t work_size, const OvlxImage* source,
                                const OvlxImage* target) {
    if (work == nullptr || source == nullptr || target == nullptr) return kImageMissing;
    for (const OvlxImage* image : {source, target})
        if (image->planes[0] == nullptr || image->planes[1] == nullptr) return kImageMissing;
    // Chroma is written as one pair per two columns, so an odd width would run a byte past the
    // row. Of the 18 bytes per column asked for, the luma rows use 10.
    if (target->width % 2 != 0 || work_size < std::int64_t{18} * target->width) return kImageRefused;
    if (target->width < 1 || target->height < 1) return 0;
    // Below two samples a side has no whole chroma pair, and the last indices further down would
    // be -1.
    if (source->width < 2 || source->height < 2) return kImageRefused;
    const auto chroma_row = [](const OvlxImage* image, int y) {
        return image->planes[1] + std::ptrdiff_t{chroma_pitch(*image)} * y;
    };
    Rows<1, ByCentres> luma(work, {source->planes[0], source->width, source->height, source->pitches[0]},
                            {target->planes[0], target->width, target->height, target->pitches[0]});
    // An odd last column or row of the source has no pair of its own here: width 5 gives pairs 0
    // and 1, and the std::min calls keep to them.
    const int last_pair = source->width / 2 - 1;
    for (int y = 0; y < target->height; ++y) {
        luma.resize(y);
        // Two luma rows share a chroma row, which the even one writes. An odd height still gets
        // its last one: 5 rows write chroma rows 0, 1 and 2.
        if (y % 2 != 0) continue;
        // Chroma is not interpolated; it follows the first luma neighbour. From 8 rows to 4,
        // target row 2 lies at 4.5, so luma row 4 and thus chroma row 2 is the source for target
        // chroma row 1.
        const std::uint8_t* in = chroma_row(source, std::min(luma.row(y).first / 2, source->height / 2 - 1));
        std::uint8_t* out = chroma_row(target, y / 2);
        for (int x = 0; x < target->width; x += 2)
            std::copy_n(in + 2 * std::min(luma.column(x).first / 2, last_pair), 2, out + x);
    }
    return 0;
}

} // namespace

std::int32_t kinetta_Resize_A(std::uint8_t* work, std::int32_t work_size, const std::uint8_t* source,
                              std::int32_t source_width, std::int32_t source_height, std::int32_t source_pitch,
                              std::uint8_t* target, std::int32_t target_width, std::int32_t target_height,
                              std::int32_t target_pitch) {
    // 10 bytes per target column: 6 for its Place and 2 in each of the two rows of sums.
    return resize_plane<1, ByCentres>(work, work_size, 10, {source, source_width, source_height, source_pitch},
                                      {target, target_width, target_height, target_pitch});
}

std::int32_t kinetta_Resize_B(std::uint8_t* work, std::int32_t work_size, const OvlxImage* source,
                              const OvlxImage* target) {
    return resize_semi_planar(work, work_size, source, target);
}

// Chroma moves in whole pairs, so their order does not matter.
std::int32_t kinetta_Resize_E(std::uint8_t* work, std::int32_t work_size, const OvlxImage* source,
                              const OvlxImage* target) {
    return resize_semi_planar(work, work_size, source, target);
}

std::int32_t kinetta_Resize_D(std::uint8_t* work, std::int32_t work_size, const std::uint8_t* source,
                              std::int32_t source_width, std::int32_t source_height, std::int32_t source_pitch,
                              std::uint8_t* target, std::int32_t target_width, std::int32_t target_height,
                              std::int32_t target_pitch) {
    // With three channels the rows of sums take 12 bytes per column beside the 6 of the Place, in
    // all 18 of data, and the check asks for 22 - see the formula at the constructor of Rows.
    return resize_plane<3, ByCorners>(work, work_size, 22, {source, source_width, source_height, source_pitch},
                                      {target, target_width, target_height, target_pitch});
}

} // namespace nyxe
