// A smooth curve through given points that never swings beyond them: between two points it stays between their
// values (piecewise cubic, slopes by Fritsch and Butland).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace nyxe {

struct CurvePoint {
    double x;
    double y;
};

class MonotoneCurve {
public:
    // At least two points, in increasing x.
    explicit MonotoneCurve(std::span<const CurvePoint> points);

    // Outside the points the end values hold.
    double operator()(double x) const;

private:
    std::vector<CurvePoint> points_;
    std::vector<double> slopes_;
};

// The curve at 0, 1, 2 ..., rounded, as a table of `size` entries.
std::vector<std::uint16_t> make_table(const MonotoneCurve& curve, std::size_t size);

// The way back through a table that rises to its largest entry: entry i stands for the place at which `table` reaches
// i * input_scale, times output_scale. The result is bent smoothly so that it passes through `points`.
std::vector<std::uint16_t> make_inverse_table(std::span<const std::uint16_t> table, double input_scale,
                                              double output_scale, std::span<const CurvePoint> points,
                                              std::size_t size);

} // namespace nyxe
