#include "registration/harris.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iterator>

#include "base/parallel.h"

namespace nyxe::registration {

namespace {

constexpr int kBorder = 10;            // the tracker needs a window around each point
constexpr float kLeastCorner = 153.0f; // smaller eigenvalue over 3 x 3 pixels: about 4 gray levels per pixel

struct Corner {
    float strength;
    cv::Point position;
};

// Sums of the gradient products over three rows.
struct ColumnSums {
    explicit ColumnSums(int width) : xx(size(width)), xy(size(width)), yy(size(width)) {}
    static std::size_t size(int width) { return static_cast<std::size_t>(width); }

    void fill(const Gradients& gradients, int y) {
        std::fill(xx.begin(), xx.end(), 0);
        std::fill(xy.begin(), xy.end(), 0);
        std::fill(yy.begin(), yy.end(), 0);
        for (int row = y - 1; row <= y + 1; ++row) {
            const auto* gx = gradients.x.ptr<std::int8_t>(row);
            const auto* gy = gradients.y.ptr<std::int8_t>(row);
            for (std::size_t x = 0; x < xx.size(); ++x) {
                xx[x] += gx[x] * gx[x];
                xy[x] += gx[x] * gy[x];
                yy[x] += gy[x] * gy[x];
            }
        }
    }

    std::vector<int> xx, xy, yy;
};

// The smaller eigenvalue of the summed gradient matrix, or 0 where there is no corner.
void calcMinEigenValueLine(const ColumnSums& sums, float* response) {
    const auto over3 = [](const std::vector<int>& s, std::size_t x) {
        return static_cast<float>(s[x - 1] + s[x] + s[x + 1]);
    };
    for (std::size_t x = 1; x + 1 < sums.xx.size(); ++x) {
        const float a = over3(sums.xx, x);
        const float b = over3(sums.xy, x);
        const float c = over3(sums.yy, x);
        const float smaller = 0.5f * (a + c - std::sqrt((a - c) * (a - c) + 4.0f * b * b));
        response[x] = smaller >= kLeastCorner ? smaller : 0.0f;
    }
}

cv::Mat corner_response(const Gradients& gradients) {
    cv::Mat response = cv::Mat::zeros(gradients.x.size(), CV_32FC1);
    parallel_ranges(response.rows - 2, 32, [&](int begin, int end) {
        ColumnSums sums(response.cols);
        for (int y = begin + 1; y < end + 1; ++y) {
            sums.fill(gradients, y);
            calcMinEigenValueLine(sums, response.ptr<float>(y));
        }
    });
    return response;
}

bool is_peak(const cv::Mat& response, int x, int y) {
    const float here = response.at<float>(y, x);
    for (int dy = -1; dy <= 1; ++dy) {
        const float* row = response.ptr<float>(y + dy);
        for (int dx = -1; dx <= 1; ++dx)
            if (row[x + dx] > here) return false;
    }
    return true;
}

std::vector<Corner> find_peaks(const cv::Mat& response, const cv::Rect& area) {
    std::vector<std::vector<Corner>> rows(static_cast<std::size_t>(area.height));
    parallel_ranges(area.height, 32, [&](int begin, int end) {
        for (int i = begin; i < end; ++i) {
            const int y = area.y + i;
            const float* row = response.ptr<float>(y);
            for (int x = area.x; x < area.x + area.width; ++x)
                if (row[x] > 0 && is_peak(response, x, y))
                    rows[static_cast<std::size_t>(i)].push_back({row[x], {x, y}});
        }
    });
    std::vector<Corner> peaks;
    for (const std::vector<Corner>& row : rows) peaks.insert(peaks.end(), row.begin(), row.end());
    return peaks;
}

} // namespace

std::vector<cv::Point> calcHarrisMinEigenValue3x3(const Gradients& gradients, const CornerGrid& grid) {
    const cv::Rect area(kBorder, kBorder, gradients.x.cols - 2 * kBorder, gradients.x.rows - 2 * kBorder);
    if (area.width <= 0 || area.height <= 0) return {};
    std::vector<Corner> peaks = find_peaks(corner_response(gradients), area);
    std::stable_sort(peaks.begin(), peaks.end(),
                     [](const Corner& a, const Corner& b) { return a.strength > b.strength; });

    std::vector<cv::Point> chosen;
    std::vector<int> in_cell(static_cast<std::size_t>(grid.cols * grid.rows));
    const int least = grid.min_distance * grid.min_distance;
    for (const Corner& peak : peaks) {
        if (std::ssize(chosen) >= grid.max_points) break;
        const cv::Point in_area = peak.position - area.tl();
        const int cell = in_area.y * grid.rows / area.height * grid.cols + in_area.x * grid.cols / area.width;
        int& count = in_cell[static_cast<std::size_t>(cell)];
        if (count >= grid.per_cell) continue;
        const bool crowded = std::any_of(chosen.begin(), chosen.end(), [&](const cv::Point& other) {
            const cv::Point apart = other - peak.position;
            return apart.dot(apart) < least;
        });
        if (crowded) continue;
        chosen.push_back(peak.position);
        ++count;
    }
    return chosen;
}

} // namespace nyxe::registration
