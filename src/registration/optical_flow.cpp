// Lucas-Kanade search with the gradients of the reference: the step that explains the difference of two windows is
// taken until it becomes small.
#include "registration/optical_flow.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "registration/harris.h"

namespace nyxe::registration {

namespace {

constexpr int kRadius = 10;              // windows of 21 x 21 pixels
constexpr int kOne = 16;                 // displacements count in sixteenths of a pixel
constexpr int kMargin = 3;               // pixels between a found place and the border of the image
constexpr int kMostSteps = 10;           // on each level
constexpr double kCoarsePrecision = 0.4; // the step that ends them, in pixels
constexpr double kFinePrecision = 0.04;
constexpr int kFarthest = 10;             // pixels of a level that a point may be corrected by
constexpr double kLeastDeterminant = 256; // of the mean gradients around a point, in gray levels per pixel
constexpr int kLeastCorner = 20;          // twice their smaller eigenvalue

struct Window {
    int left, top, right, bottom; // right and bottom exclusive

    bool empty() const { return right <= left || bottom <= top; }
    int area() const { return (right - left) * (bottom - top); }
};

// Means of the gradient products over a window.
struct Hessian {
    double xx, xy, yy;

    double determinant() const { return xx * yy - xy * xy; }
    bool is_corner() const {
        return twice_smaller_eigenvalue(static_cast<int>(xx), static_cast<int>(xy), static_cast<int>(yy)) >=
               kLeastCorner;
    }
};

struct Step {
    double x, y;

    bool below(double limit) const { return std::abs(x) < limit && std::abs(y) < limit; }
};

Window window_around(cv::Point centre, cv::Size size) {
    return {std::max(centre.x - kRadius, 0), std::max(centre.y - kRadius, 0),
            std::min(centre.x + kRadius + 1, size.width), std::min(centre.y + kRadius + 1, size.height)};
}

Hessian calcHessianMatrix(const Gradients& gradients, const Window& window) {
    int xx = 0;
    int xy = 0;
    int yy = 0;
    for (int y = window.top; y < window.bottom; ++y) {
        const auto* gx = gradients.x.ptr<std::int8_t>(y);
        const auto* gy = gradients.y.ptr<std::int8_t>(y);
        for (int x = window.left; x < window.right; ++x) {
            xx += gx[x] * gx[x];
            xy += gx[x] * gy[x];
            yy += gy[x] * gy[x];
        }
    }
    const double count = window.area();
    return {xx / count, xy / count, yy / count};
}

// The part of `window` whose shifted copy, with the right and lower neighbours that interpolation reads, lies inside
// the frame.
Window visible_part(const Window& window, cv::Point shift, cv::Size size) {
    return {std::max(window.left, -shift.x), std::max(window.top, -shift.y),
            std::min(window.right, size.width - 1 - shift.x), std::min(window.bottom, size.height - 1 - shift.y)};
}

// The mean of gradient x difference over the window, with the frame `shift` sixteenths of a pixel away.
Step calcMatrixB_Fixed(const ReferenceLevel& reference, const cv::Mat& frame, const Window& window, cv::Point shift) {
    const int whole_x = shift.x >> 4;
    const int whole_y = shift.y >> 4;
    const int fx = shift.x & 15;
    const int fy = shift.y & 15;
    std::int64_t bx = 0;
    std::int64_t by = 0;
    for (int y = window.top; y < window.bottom; ++y) {
        const auto* upper = frame.ptr<std::uint8_t>(y + whole_y) + whole_x;
        const auto* lower = frame.ptr<std::uint8_t>(y + whole_y + 1) + whole_x;
        const auto* image = reference.image.ptr<std::uint8_t>(y);
        const auto* gx = reference.gradients.x.ptr<std::int8_t>(y);
        const auto* gy = reference.gradients.y.ptr<std::int8_t>(y);
        int row_x = 0;
        int row_y = 0;
        for (int x = window.left; x < window.right; ++x) {
            const int top = kOne * upper[x] + (upper[x + 1] - upper[x]) * fx;
            const int bottom = kOne * lower[x] + (lower[x + 1] - lower[x]) * fx;
            const int error = kOne * image[x] - ((kOne * top + (bottom - top) * fy + 8) >> 4);
            row_x += error * gx[x];
            row_y += error * gy[x];
        }
        bx += row_x;
        by += row_y;
    }
    const double scale = 1.0 / (kOne * window.area());
    return {static_cast<double>(bx) * scale, static_cast<double>(by) * scale};
}

Step solve(const Hessian& hessian, const Step& b) {
    const double scale = 1.0 / hessian.determinant();
    return {(hessian.yy * b.x - hessian.xy * b.y) * scale, (hessian.xx * b.y - hessian.xy * b.x) * scale};
}

int largest(cv::Point shift) { return std::max(std::abs(shift.x), std::abs(shift.y)) / kOne; }

bool inside(cv::Point place, cv::Size size, int margin) {
    return place.x >= margin && place.y >= margin && place.x < size.width - margin && place.y < size.height - margin;
}

// Follows one point on one level after the other.
class Search {
public:
    Search(const std::vector<ReferenceLevel>& reference, const std::vector<cv::Mat>& frame, cv::Point point)
        : reference_(reference), frame_(frame), point_(point) {}

    // From there to here in the frame, in sixteenths of a pixel. Nothing when the surroundings don't settle it.
    std::optional<cv::Point> run() const {
        cv::Point shift;
        for (int level = static_cast<int>(frame_.size()) - 1; level >= 0; --level) {
            shift *= 2;
            if (!refine(level, shift)) return std::nullopt;
        }
        return shift;
    }

private:
    bool refine(int level, cv::Point& shift) const {
        const ReferenceLevel& reference = reference_[static_cast<std::size_t>(level)];
        const cv::Mat& frame = frame_[static_cast<std::size_t>(level)];
        const cv::Point point(point_.x >> level, point_.y >> level);
        const Window window = window_around(point, frame.size());
        const Hessian hessian = calcHessianMatrix(reference.gradients, window);
        if (hessian.determinant() < kLeastDeterminant) return false;
        const double precision = level > 0 ? kCoarsePrecision : kFinePrecision;
        const cv::Point start = shift;
        for (int i = 0; i < kMostSteps; ++i) {
            const Window part = visible_part(window, {shift.x >> 4, shift.y >> 4}, frame.size());
            if (part.empty()) return false;
            const Step step = solve(hessian, calcMatrixB_Fixed(reference, frame, part, shift));
            if (!step.below(std::max(frame.cols, frame.rows))) return false;
            shift = moved(shift, step, level > 0);
            if (!inside(point + cv::Point(shift.x >> 4, shift.y >> 4), frame.size(), level > 0 ? 1 : kMargin))
                return false;
            if (step.below(precision)) break;
        }
        return largest(shift - start) < kFarthest || largest(shift) < kFarthest;
    }

    static cv::Point moved(cv::Point shift, const Step& step, bool whole_pixels) {
        const auto along = [&](int from, double by) {
            return whole_pixels ? kOne * static_cast<int>(std::lround(static_cast<double>(from) / kOne + by))
                                : from + static_cast<int>(std::lround(kOne * by));
        };
        return {along(shift.x, step.x), along(shift.y, step.y)};
    }

    const std::vector<ReferenceLevel>& reference_;
    const std::vector<cv::Mat>& frame_;
    cv::Point point_;
};

} // namespace

std::optional<cv::Point2f> calcOnePointOffsetXY(const std::vector<ReferenceLevel>& reference,
                                                const std::vector<cv::Mat>& frame, cv::Point2f point) {
    const cv::Point pixel = point;
    const Hessian corner = calcHessianMatrix(reference[0].gradients, window_around(pixel, frame[0].size()));
    if (!inside(pixel, frame[0].size(), 2) || !corner.is_corner()) return std::nullopt;
    const std::optional<cv::Point> shift = Search(reference, frame, pixel).run();
    if (!shift) return std::nullopt;
    return point + cv::Point2f(*shift) / kOne;
}

} // namespace nyxe::registration
