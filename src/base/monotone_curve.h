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

} // namespace nyxe
