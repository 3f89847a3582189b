// A smooth tone curve through a few control points, as a table over 0..maxValue.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace nyxe {

// Starts as the identity. Between the first and the last control point it is a natural cubic spline, outside them
// constant.
class SplineCurve {
public:
    struct Point {
        std::int32_t x;
        std::int32_t y;
    };

    explicit SplineCurve(std::int32_t maxValue);

    // Returns the control point that now stands for x: an older one, unchanged, when it lies within 3 of x.
    Point addPoint(std::int32_t x, std::int32_t y);

    // The table has maxValue + 1 entries.
    void buildLut(std::uint16_t* table) const;

private:
    static constexpr std::int32_t kMergeTolerance = 3;

    std::vector<double> slopes() const;

    std::vector<Point> points_;
    std::int32_t max_value_;
};

// Lifts the middle of a 10-bit scale by the factor `gamma` and leaves both ends alone. Logs the factor.
std::array<std::uint16_t, 1024> midtone_curve(float gamma);

} // namespace nyxe
