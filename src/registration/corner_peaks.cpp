#include "registration/corner_peaks.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "registration/min_max_filter.h"

namespace nyxe::registration {

namespace {

constexpr double kHarris = 0.04;
constexpr int kReach = 10; // pixels around a peak in which nothing is stronger
constexpr int kBorder = 3;
constexpr int kLeastSide = 9; // of an image in which they can be placed
constexpr std::size_t kLeastPeaks = 4;
constexpr int kCellsAcross = 16;
const cv::Size kWindow(21, 21); // in which a peak is followed
constexpr int kTopLevel = 2;
constexpr float kLeastShare = 0.5f; // of the strongest corner of a cell

struct Peak {
    float strength;
    cv::Point position;
};

std::vector<Peak> find_peaks(const cv::Mat& image) {
    cv::Mat response, strongest;
    cv::cornerHarris(image, response, 3, 3, kHarris, cv::BORDER_REPLICATE);
    minMaxFilter(response, strongest, {kReach, kReach}, false);
    std::vector<Peak> peaks;
    for (int y = kBorder; y < image.rows - kBorder; ++y)
        for (int x = kBorder; x < image.cols - kBorder; ++x)
            if (response.at<float>(y, x) == strongest.at<float>(y, x))
                peaks.push_back({response.at<float>(y, x), {x, y}});
    // Of equal ones the last comes first.
    std::reverse(peaks.begin(), peaks.end());
    std::stable_sort(peaks.begin(), peaks.end(), [](const Peak& a, const Peak& b) { return a.strength > b.strength; });
    return peaks;
}

// Keeps accepted corners apart and leaves out what is weak beside the strongest corner of its cell.
class Cells {
public:
    explicit Cells(cv::Size size)
        : side_(std::max(std::max(size.width, size.height) / kCellsAcross, 1)), cols_((size.width + side_ - 1) / side_),
          rows_((size.height + side_ - 1) / side_), cells_(static_cast<std::size_t>(cols_ * rows_)) {}

    bool accept(const Peak& peak) {
        std::vector<Peak>& cell = at(peak.position.x / side_, peak.position.y / side_);
        if (!cell.empty() && peak.strength < kLeastShare * cell.front().strength) return false;
        if (crowded(peak.position)) return false;
        cell.push_back(peak);
        return true;
    }

private:
    std::vector<Peak>& at(int x, int y) { return cells_[static_cast<std::size_t>(y * cols_ + x)]; }

    bool crowded(cv::Point place) {
        const int x = place.x / side_, y = place.y / side_;
        for (int j = std::max(y - 1, 0); j <= std::min(y + 1, rows_ - 1); ++j)
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, cols_ - 1); ++i)
                for (const Peak& other : at(i, j)) {
                    const cv::Point apart = other.position - place;
                    if (apart.dot(apart) < side_ * side_) return true;
                }
        return false;
    }

    int side_, cols_, rows_;
    std::vector<std::vector<Peak>> cells_;
};

} // namespace

std::vector<cv::Point2f> lumfa_select_corners(const cv::Mat& image, int most) {
    if (std::min(image.cols, image.rows) < kLeastSide) return {};
    const std::vector<Peak> peaks = find_peaks(image);
    if (peaks.size() < kLeastPeaks) return {};
    Cells cells(image.size());
    std::vector<cv::Point2f> corners;
    for (const Peak& peak : peaks) {
        if (static_cast<int>(corners.size()) >= most) break;
        if (cells.accept(peak)) corners.emplace_back(peak.position);
    }
    cv::cornerSubPix(image, corners, {2, 2}, {-1, -1}, {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 10, 0.01});
    return corners;
}

std::vector<cv::Mat> flow_pyramid(const cv::Mat& image, bool reference) {
    std::vector<cv::Mat> levels;
    cv::buildOpticalFlowPyramid(image, levels, kWindow, kTopLevel, reference, cv::BORDER_REFLECT_101,
                                cv::BORDER_REPLICATE, false);
    return levels;
}

// One at a time, which OpenCV does on the thread that asks: its own loops leave a second caller a single core.
std::optional<cv::Point2f> follow_peak(const std::vector<cv::Mat>& reference, const std::vector<cv::Mat>& frame,
                                       cv::Point2f peak) {
    constexpr double kLeastEigenvalue = 1e-5; // dark corners have faint edges
    const cv::TermCriteria steps(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, 20, 0.01);
    const std::vector<cv::Point2f> from = {peak};
    std::vector<cv::Point2f> to;
    std::vector<std::uint8_t> followed;
    cv::calcOpticalFlowPyrLK(reference, frame, from, to, followed, cv::noArray(), kWindow, kTopLevel, steps, 0,
                             kLeastEigenvalue);
    return followed[0] != 0 ? std::optional(to[0]) : std::nullopt;
}

} // namespace nyxe::registration
