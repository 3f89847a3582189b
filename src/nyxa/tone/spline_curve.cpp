/*
 * Builds lookup tables from control points joined by cubic pieces. addPoint keeps the points in
 * order of x, slopes solves for the slope at each of them, and buildLut walks the table once,
 * evaluating the piece that each entry falls into. midtone_curve uses this for a 10-bit table with
 * one point in the middle.
 */
#include "nyxa/tone/spline_curve.h"

#include <algorithm>
#include <cstdlib>

#include "base/convert.h"
#include "base/log.h"

namespace nyxe {

SplineCurve::SplineCurve(std::int32_t maxValue) : points_{{0, 0}, {maxValue, maxValue}}, max_value_(maxValue) {}

SplineCurve::Point SplineCurve::addPoint(std::int32_t x, std::int32_t y) {
    // Points stay more than 3 apart, so no piece has zero width to divide by. With a point at 0, x
    // = 2 returns that one and y is ignored.
    for (const Point& point : points_)
        if (std::abs(point.x - x) <= kMergeTolerance) return point;
    const auto above = std::find_if(points_.begin(), points_.end(), [x](const Point& point) { return x < point.x; });
    return *points_.insert(above, {x, y});
}

// The slopes at the control points for which the curve bends evenly and runs straight at both ends.
std::vector<double> SplineCurve::slopes() const {
    const std::size_t count = points_.size();
    const auto width = [&](std::size_t k) { return static_cast<double>(points_[k + 1].x - points_[k].x); };
    const auto step = [&](std::size_t k) { return (points_[k + 1].y - points_[k].y) / width(k); };

    // Tridiagonal system, solved from the top down and back up; row k has the coefficients below, 2, above.
    std::vector<double> ratio(count), slope(count);
    // No bend at the first point means 2 * slope[0] + slope[1] = 3 * step(0); this row is already
    // divided by 2.
    ratio[0] = 0.5;
    slope[0] = 1.5 * step(0);
    for (std::size_t k = 1; k < count; ++k) {
        const bool last = k + 1 == count;
        // The nearer neighbour's step weighs more. The last row has no piece above it, so width(k)
        // must not be read there.
        const double above = last ? 0 : width(k - 1) / (width(k - 1) + width(k));
        const double below = 1 - above;
        const double value = 3 * (below * step(k - 1) + (last ? 0 : above * step(k)));
        const double pivot = 2 - below * ratio[k - 1];
        ratio[k] = above / pivot;
        slope[k] = (value - below * slope[k - 1]) / pivot;
    }
    for (std::size_t k = count - 1; k-- > 0;) slope[k] -= ratio[k] * slope[k + 1];
    return slope;
}

void SplineCurve::buildLut(std::uint16_t* table) const {
    const std::int32_t first = points_.front().x;
    const std::int32_t last = points_.back().x;
    const bool straight = points_.size() == 2; // whole numbers have to come out exactly then
    const std::vector<double> slope = straight ? std::vector<double>() : slopes();
    std::size_t k = 0;
    for (std::int32_t i = 0; i <= max_value_; ++i) {
        if (i < first || i >= last) {
            table[i] = saturate<std::uint16_t>(i < first ? points_.front().y : points_.back().y);
            continue;
        }
        if (straight) {
            table[i] = static_cast<std::uint16_t>(i);
            continue;
        }
        while (i > points_[k + 1].x) ++k;
        // k only moves forward, as i rises; i < last keeps k + 1 a valid point.
        const double h = points_[k + 1].x - points_[k].x;
        const double a = (i - points_[k].x) / h;
        const double b = (points_[k + 1].x - i) / h;
        // a runs from 0 to 1 across the piece and b = 1 - a. With points 0, (512, 614) and 1023,
        // entry 256 has a = b = 0.5 and comes out as 326.
        const double value = points_[k].y * (3 * b * b - 2 * b * b * b) +
                             points_[k + 1].y * (3 * a * a - 2 * a * a * a) + h * slope[k] * (b * b - b * b * b) -
                             h * slope[k + 1] * (a * a - a * a * a);
        // A cubic can swing beyond its control points, hence the limits.
        table[i] = static_cast<std::uint16_t>(std::clamp(truncate<std::int32_t>(value), 0, max_value_));
    }
}

std::array<std::uint16_t, 1024> midtone_curve(float gamma) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "face_gamma=%f", gamma);
    SplineCurve curve(1023);
    curve.addPoint(512, static_cast<std::int32_t>(gamma * 512));
    std::array<std::uint16_t, 1024> table;
    curve.buildLut(table.data());
    return table;
}

} // namespace nyxe
