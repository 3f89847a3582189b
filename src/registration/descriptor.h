// A point's look as 256 bits: each tells which of two small boxes near the point is brighter. Two images of the same
// detail differ in few bits, whatever their brightness.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::registration {

using Descriptor = std::array<std::uint64_t, 4>;

// Near the border of the 8-bit image its edge pixels are repeated.
Descriptor compute_binary_descriptor(const cv::Mat& image, cv::Point point);

// The same for several points, but boxes that differ by less than a gray level count as equal, so that noise says
// nothing where the image is flat. The pairs lie on their side.
std::vector<Descriptor> lumfa_brief_descriptors(const cv::Mat& image, const std::vector<cv::Point2f>& points);

// The number of bits that differ, 0..256.
int hamming256(const Descriptor& a, const Descriptor& b);

} // namespace nyxe::registration
