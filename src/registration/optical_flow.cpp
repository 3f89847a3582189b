// Lucas-Kanade search with the gradients of the reference: the step that explains the difference of two windows is
// taken until it becomes small.
#include "registration/optical_flow.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

namespace nyxe::registration {

namespace {

constexpr int kRadius = 10; // windows of 21 x 21 pixels
constexpr int kMaxSteps = 10;
constexpr int kOne = 16; // displacements count in sixteenths of a pixel
constexpr double kLeastDeterminant = 256.0;
constexpr double kLeastEigenvalue = 10.0; // mean over the window, in squared gray levels per pixel

struct Window {
    int left, top, right, bottom; // right and bottom exclusive

    bool empty() const { return right <= left || bottom <= top; }
    int area() const { return (right - left) * (bottom - top); }
};

// Means of the gradient products over a window.
struct Hessian {
    double xx, xy, yy;

    double determinant() const { return xx * yy - xy * xy; }
    double smaller_eigenvalue() const { return 0.5 * (xx + yy - std::hypot(xx - yy, 2 * xy)); }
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

// Improves `shift`, in sixteenths of this level's pixels. False when the window does not settle it.
bool refine(const ReferenceLevel& reference, const cv::Mat& frame, cv::Point point, double precision,
            cv::Point& shift) {
    const Window window = window_around(point, frame.size());
    const Hessian hessian = calcHessianMatrix(reference.gradients, window);
    if (hessian.determinant() < kLeastDeterminant) return false;
    const cv::Point start = shift;
    for (int i = 0; i < kMaxSteps; ++i) {
        const Window part = visible_part(window, {shift.x >> 4, shift.y >> 4}, frame.size());
        if (part.empty() || 2 * part.area() < window.area()) return false;
        const Step step = solve(hessian, calcMatrixB_Fixed(reference, frame, part, shift));
        if (!step.below(2 * kRadius)) return false;
        shift += cv::Point(static_cast<int>(std::lround(kOne * step.x)), static_cast<int>(std::lround(kOne * step.y)));
        if (step.below(precision)) break;
    }
    const cv::Point moved = shift - start;
    return std::max(std::abs(moved.x), std::abs(moved.y)) < kRadius * kOne;
}

} // namespace

std::optional<cv::Point2f> calcOnePointOffsetXY(const std::vector<ReferenceLevel>& reference,
                                                const std::vector<cv::Mat>& frame, cv::Point point, cv::Point2f guess) {
    const Hessian corner = calcHessianMatrix(reference[0].gradients, window_around(point, frame[0].size()));
    if (corner.smaller_eigenvalue() < kLeastEigenvalue) return std::nullopt;

    const int coarsest = static_cast<int>(frame.size()) - 1;
    cv::Point shift(cvRound(guess.x * kOne) >> coarsest, cvRound(guess.y * kOne) >> coarsest);
    for (int level = coarsest; level >= 0; --level) {
        const auto index = static_cast<std::size_t>(level);
        const double precision = level > 0 ? 0.2 : 0.04;
        if (!refine(reference[index], frame[index], {point.x >> level, point.y >> level}, precision, shift))
            return std::nullopt;
        if (level > 0) shift *= 2;
    }
    const cv::Point2f found(static_cast<float>(point.x) + static_cast<float>(shift.x) / kOne,
                            static_cast<float>(point.y) + static_cast<float>(shift.y) / kOne);
    constexpr float kMargin = 3;
    const cv::Rect2f inside(kMargin, kMargin, static_cast<float>(frame[0].cols) - 2 * kMargin,
                            static_cast<float>(frame[0].rows) - 2 * kMargin);
    return inside.contains(found) ? std::optional(found) : std::nullopt;
}

} // namespace nyxe::registration
