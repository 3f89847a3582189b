#include "base/monotone_curve.h"

#include <algorithm>
#include <cmath>

namespace nyxe {

namespace {

// The slope at an end of the curve, from the two nearest steps.
double end_slope(double h0, double h1, double step0, double step1) {
    const double slope = ((2 * h0 + h1) * step0 - h0 * step1) / (h0 + h1);
    if (slope * step0 <= 0) return 0;
    if (step0 * step1 <= 0 && std::abs(slope) > 3 * std::abs(step0)) return 3 * step0;
    return slope;
}

std::uint16_t to_entry(double value) { return static_cast<std::uint16_t>(std::lround(std::max(value, 0.0))); }

// Where the table reaches `value`, between its entries.
double find_place(std::span<const std::uint16_t> table, double value) {
    const auto peak = std::max_element(table.begin(), table.end());
    const auto above = std::upper_bound(table.begin(), peak, value);
    if (above == table.begin()) return 0;
    const double place = static_cast<double>(above - table.begin()) - 1;
    return *above > above[-1] ? place + std::min((value - above[-1]) / (*above - above[-1]), 1.0) : place;
}

} // namespace

MonotoneCurve::MonotoneCurve(std::span<const CurvePoint> points)
    : points_(points.begin(), points.end()), slopes_(points.size()) {
    const std::size_t last = points_.size() - 1;
    const auto width = [&](std::size_t k) { return points_[k + 1].x - points_[k].x; };
    const auto step = [&](std::size_t k) { return (points_[k + 1].y - points_[k].y) / width(k); };
    if (last == 1) {
        slopes_[0] = slopes_[1] = step(0);
        return;
    }
    slopes_[0] = end_slope(width(0), width(1), step(0), step(1));
    slopes_[last] = end_slope(width(last - 1), width(last - 2), step(last - 1), step(last - 2));
    for (std::size_t k = 1; k < last; ++k) {
        if (step(k - 1) * step(k) <= 0) continue;
        const double before = 2 * width(k) + width(k - 1);
        const double after = width(k) + 2 * width(k - 1);
        slopes_[k] = (before + after) / (before / step(k - 1) + after / step(k));
    }
}

double MonotoneCurve::operator()(double x) const {
    if (x <= points_.front().x) return points_.front().y;
    if (x >= points_.back().x) return points_.back().y;
    const auto above = std::upper_bound(points_.begin(), points_.end(), x,
                                        [](double value, const CurvePoint& point) { return value < point.x; });
    const auto k = static_cast<std::size_t>(above - points_.begin()) - 1;
    const double h = points_[k + 1].x - points_[k].x;
    const double t = (x - points_[k].x) / h;
    const double s = 1 - t;
    return points_[k].y * s * s * (1 + 2 * t) + points_[k + 1].y * t * t * (1 + 2 * s) +
           h * (slopes_[k] * t * s * s - slopes_[k + 1] * t * t * s);
}

std::vector<std::uint16_t> make_table(const MonotoneCurve& curve, std::size_t size) {
    std::vector<std::uint16_t> table(size);
    for (std::size_t i = 0; i < size; ++i) table[i] = to_entry(curve(static_cast<double>(i)));
    return table;
}

std::vector<std::uint16_t> make_inverse_table(std::span<const std::uint16_t> table, double input_scale,
                                              double output_scale, std::span<const CurvePoint> points,
                                              std::size_t size) {
    const auto inverse = [&](double i) { return find_place(table, i * input_scale) * output_scale; };
    std::vector<CurvePoint> offsets;
    for (const CurvePoint& point : points) offsets.push_back({point.x, point.y - inverse(point.x)});
    const MonotoneCurve offset(offsets);
    std::vector<std::uint16_t> result(size);
    for (std::size_t i = 0; i < size; ++i) {
        const auto x = static_cast<double>(i);
        result[i] = to_entry(inverse(x) + offset(x));
    }
    return result;
}

} // namespace nyxe
