// The map to another frame bends the picture only slightly, so within a block it counts as straight along the block's
// edges.
#include "vanto/valid_area.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>

namespace nyxe::vanto {

namespace {

constexpr int kParts = 16; // positions count in parts of a cell

// The longer side has 11 to 22 blocks.
int block_size(cv::Size cells) {
    const int longer = std::max(cells.width, cells.height);
    int size = longer < 20 ? 1024 : 2;
    while (size < 1024 && longer >= 22 * size) size *= 2;
    return size;
}

// Where the reference's positions come to lie in the other frame, along one axis.
struct Edge {
    std::int64_t begin, end;

    // The first and the last step of `steps` from begin to end that lie within 0..limit.
    int first(int steps) const { return begin < 0 ? static_cast<int>((-begin * steps + span() - 1) / span()) : 0; }
    int last(int steps, std::int64_t limit) const {
        if (end < limit) return steps - 1;
        const std::int64_t way = (limit - begin) * steps - 1;
        return static_cast<int>(way >= 0 ? way / span() : -1);
    }
    std::int64_t span() const { return end - begin; }
};

// Which part of a block's `size` steps is inside, by the two edges that lead along it. `whole` is the size of a block
// that the frame does not cut.
struct Inside {
    Inside(const Edge& a, const Edge& b, int whole, int size, int frame) {
        const std::int64_t limit = std::int64_t{kParts} * (frame - 1);
        begin = std::max(a.first(whole), b.first(whole));
        end = std::min({size - 1, a.last(whole, limit), b.last(whole, limit)}) + 1;
    }

    int begin, end;
};

class ValidRect {
public:
    explicit ValidRect(cv::Size cells)
        : cells_(cells), block_(block_size(cells)), rect_{0, 0, cells.width, cells.height} {}

    void narrow(const Homography& map) {
        if (const std::optional<cv::Point> shift = whole_shift(map)) {
            cut(rect_.left, rect_.right, -shift->x, cells_.width - shift->x);
            cut(rect_.top, rect_.bottom, -shift->y, cells_.height - shift->y);
            return;
        }
        for (int top = 0; top < cells_.height; top += block_)
            for (int left = 0; left < cells_.width; left += block_) clip_by_block(map, left, top);
    }

    __tag_rect samples() const {
        return {2 * rect_.left, 2 * rect_.top, 2 * std::max(rect_.left, rect_.right),
                2 * std::max(rect_.top, rect_.bottom)};
    }

private:
    static void cut(int& begin, int& end, int first, int past) {
        begin = std::max(begin, first);
        end = std::min(end, past);
    }

    // Most hands only shift the picture.
    std::optional<cv::Point> whole_shift(const Homography& map) const {
        const int width = cells_.width, height = cells_.height;
        const auto mapped = [&](int x, int y) {
            const cv::Point2d p = map_point(map, cv::Point(x, y));
            return cv::Point(static_cast<int>(std::round(p.x)), static_cast<int>(std::round(p.y)));
        };
        const cv::Point shift = mapped(0, 0);
        const bool whole = mapped(width, 0) == shift + cv::Point(width, 0) &&
                           mapped(0, height) == shift + cv::Point(0, height) &&
                           mapped(width, height) == shift + cv::Point(width, height);
        return whole ? std::optional(shift) : std::nullopt;
    }

    void clip_by_block(const Homography& map, int left, int top) {
        cv::Point corners[4];
        for (int i = 0; i < 4; ++i) {
            const cv::Point2d p = map_point(map, cv::Point(left + i % 2 * block_, top + i / 2 * block_)) * kParts;
            corners[i] = {static_cast<int>(p.x), static_cast<int>(p.y)};
        }
        const Edge upper = {corners[0].x, corners[1].x}, lower = {corners[2].x, corners[3].x};
        const Edge before = {corners[0].y, corners[2].y}, after = {corners[1].y, corners[3].y};
        if (std::min({upper.span(), lower.span(), before.span(), after.span()}) <= 0) return;
        const int width = std::min(block_, cells_.width - left), height = std::min(block_, cells_.height - top);
        const Inside columns(upper, lower, block_, width, cells_.width);
        const Inside rows(before, after, block_, height, cells_.height);
        // A block that is outside altogether says only on which side.
        if (rows.begin >= height) rect_.top = std::max(rect_.top, top + height);
        if (rows.end <= 0) rect_.bottom = std::min(rect_.bottom, top);
        if (columns.begin >= width) rect_.left = std::max(rect_.left, left + width);
        if (columns.end <= 0) rect_.right = std::min(rect_.right, left);
        if (rows.begin >= rows.end || columns.begin >= columns.end) return;
        if (columns.begin > 0) rect_.left = std::max(rect_.left, left + columns.begin);
        if (rows.begin > 0) rect_.top = std::max(rect_.top, top + rows.begin);
        if (columns.end < width) rect_.right = std::min(rect_.right, left + columns.end);
        if (rows.end < height) rect_.bottom = std::min(rect_.bottom, top + rows.end);
    }

    cv::Size cells_;
    int block_;
    __tag_rect rect_;
};

} // namespace

__tag_rect find_valid_area(const Motions& motions, cv::Size cells) {
    ValidRect rect(cells);
    for (const registration::PictureMotion& motion : motions) rect.narrow(motion.camera);
    return rect.samples();
}

} // namespace nyxe::vanto
