#include "registration/valid_rectangle.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace nyxe {

namespace {

constexpr int kOne = 16; // positions count in sixteenths of a pixel

// So many bits of a position lie within a block: 11 to 22 blocks along the longer side, but one for tiny images.
int block_shift(cv::Size size) {
    const int longer = std::max(size.width, size.height);
    if (longer < 20) return 10;
    int shift = 1;
    while (shift < 10 && longer >= 22 << shift) ++shift;
    return shift;
}

// Where one side of a block begins and ends in the other image.
struct Side {
    std::int64_t from, to;

    bool folded() const { return to <= from; }
};

// Steps along a block that lie in the image.
struct Steps {
    int first, last;

    bool any() const { return first <= last; }
};

// Both sides must lie between 0 and `limit`.
Steps valid_steps(const std::array<Side, 2>& sides, std::int64_t block, int length, std::int64_t limit) {
    Steps steps = {0, length - 1};
    for (const auto& [from, to] : sides) {
        const std::int64_t span = to - from;
        if (from < 0) steps.first = std::max(steps.first, static_cast<int>((-from * block + span - 1) / span));
        if (to < limit) continue;
        const std::int64_t before = (limit - from) * block - 1;
        const std::int64_t last = before >= 0 ? before / span : -1;
        steps.last = static_cast<int>(std::min<std::int64_t>(steps.last, last));
    }
    return steps;
}

// Takes away from begin..end what of a block at `start` is not valid: all of it, or `partly` its steps at either end.
void clip(const Steps& steps, bool partly, int start, int length, int& begin, int& end) {
    if (steps.first >= length || (partly && steps.first > 0))
        begin = std::max(begin, start + std::min(steps.first, length));
    if (steps.last < 0 || (partly && steps.last + 1 < length)) end = std::min(end, start + std::max(steps.last + 1, 0));
}

class BlockClip {
public:
    BlockClip(const Homography& map, cv::Size size) : map_(map), size_(size), shift_(block_shift(size)) {}

    __tag_rect run() {
        for (int y = 0; y <= (size_.height - 1) >> shift_; ++y)
            for (int x = 0; x <= (size_.width - 1) >> shift_; ++x) ClipRectByBlock(x << shift_, y << shift_);
        rect_.right = std::max(rect_.right, rect_.left);
        rect_.bottom = std::max(rect_.bottom, rect_.top);
        return rect_;
    }

private:
    struct Place {
        std::int64_t x, y;
    };

    Place mapped(int x, int y) const {
        if (!(map_[6] * x + map_[7] * y + map_[8] > 0)) return {kOne * x, kOne * y};
        constexpr double kFar = 1e9;
        const cv::Point2d place = kOne * map_point(map_, cv::Point(x, y));
        return {static_cast<std::int64_t>(std::clamp(place.x, -kFar, kFar)),
                static_cast<std::int64_t>(std::clamp(place.y, -kFar, kFar))};
    }

    void ClipRectByBlock(int x, int y) {
        const int block = 1 << shift_;
        const int width = std::min(block, size_.width - x), height = std::min(block, size_.height - y);
        const Place corners[4] = {mapped(x, y), mapped(x + block, y), mapped(x, y + block),
                                  mapped(x + block, y + block)};
        const std::array<Side, 2> rows = {{{corners[0].x, corners[1].x}, {corners[2].x, corners[3].x}}};
        const std::array<Side, 2> columns = {{{corners[0].y, corners[2].y}, {corners[1].y, corners[3].y}}};
        for (const auto& sides : {rows, columns})
            if (sides[0].folded() || sides[1].folded()) return;
        const std::int64_t right = kOne * (size_.width - 1);
        Steps across = valid_steps(rows, block, width, right);
        // Loops over four columns at a time read one further.
        if ((rows[0].to >= right || rows[1].to >= right) && (across.last + 1) % 4 == 0) --across.last;
        const Steps down = valid_steps(columns, block, height, kOne * (size_.height - 1));
        const bool partly = across.any() && down.any(); // else no rectangle has any of it, whatever its other side
        clip(across, partly, x, width, rect_.left, rect_.right);
        clip(down, partly, y, height, rect_.top, rect_.bottom);
    }

    const Homography& map_;
    cv::Size size_;
    int shift_;
    __tag_rect rect_ = {0, 0, size_.width, size_.height};
};

} // namespace

__tag_rect get_warp_croprect(const Homography& homography, cv::Size size) { return BlockClip(homography, size).run(); }

void MarkPointsU8(cv::Mat& picture, const std::vector<cv::Point2f>& points) {
    for (const cv::Point2f& point : points) {
        const cv::Point centre(static_cast<int>(point.x + 0.5f), static_cast<int>(point.y + 0.5f));
        picture(cv::Rect(centre.x - 1, centre.y - 1, 3, 3) & cv::Rect({}, picture.size())) = cv::Scalar(255);
    }
}

} // namespace nyxe
