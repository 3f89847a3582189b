/*
 * Picks points worth tracking from two gradient images. The first pass gives each pixel the
 * smaller eigenvalue of its 3 x 3 gradient products, or 0 if that is too weak, and may run on
 * several rows at once. The second goes through a grid of cells in order, takes the strongest
 * response left in a cell and wipes out what surrounds it. It consumes the response as it goes and
 * shares one list of chosen corners among the cells, so the outcome depends on their order.
 */
#include "registration/harris.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "base/parallel.h"

namespace nyxe::registration {

namespace {

constexpr int kBorder = 10;       // the tracker needs a window around each point
// Compared with sums over nine pixels: 153 / 9 = 17, the square of a gradient of about 4.1.
constexpr int kLeastCorner = 153; // over 3 x 3 pixels: about 4 gray levels per pixel

struct Corner {
    float strength;
    cv::Point position;
};

// Sums of the gradient products over three rows, with the first and last column repeated on either side.
struct ColumnSums {
    explicit ColumnSums(int width) : xx(size(width)), xy(size(width)), yy(size(width)) {}
    static std::size_t size(int width) { return static_cast<std::size_t>(width) + 2; }

    void fill(const Gradients& gradients, int y) {
        for (std::vector<int>* sums : {&xx, &xy, &yy}) std::fill(sums->begin(), sums->end(), 0);
        // Rows beyond the top or bottom edge are replaced by the nearest one inside.
        for (int row = y - 1; row <= y + 1; ++row) {
            const auto* gx = gradients.x.ptr<std::int8_t>(std::clamp(row, 0, gradients.x.rows - 1));
            const auto* gy = gradients.y.ptr<std::int8_t>(std::clamp(row, 0, gradients.x.rows - 1));
            for (std::size_t x = 0; x + 2 < xx.size(); ++x) {
                // Column x is stored at x + 1, which leaves both ends free for the repeated
                // columns.
                xx[x + 1] += gx[x] * gx[x];
                xy[x + 1] += gx[x] * gy[x];
                yy[x + 1] += gy[x] * gy[x];
            }
        }
        for (std::vector<int>* sums : {&xx, &xy, &yy}) {
            sums->front() = (*sums)[1];
            sums->back() = (*sums)[sums->size() - 2];
        }
    }

    std::vector<int> xx, xy, yy;
};

void calcMinEigenValueLine(const ColumnSums& sums, float* response) {
    // Because of that shift, the three sums from x on belong to columns x - 1 to x + 1.
    const auto over3 = [](const std::vector<int>& s, std::size_t x) { return s[x] + s[x + 1] + s[x + 2]; };
    for (std::size_t x = 0; x + 2 < sums.xx.size(); ++x) {
        const int a = over3(sums.xx, x), c = over3(sums.yy, x);
        // The smaller eigenvalue cannot exceed a or c, so a weak one of these settles the matter
        // without the root.
        const int twice = std::min(a, c) < kLeastCorner ? 0 : twice_smaller_eigenvalue(a, over3(sums.xy, x), c);
        response[x] = twice >= 2 * kLeastCorner ? static_cast<float>(twice >> 1) : 0.0f;
    }
}

cv::Mat corner_response(const Gradients& gradients) {
    cv::Mat response(gradients.x.size(), CV_32FC1);
    parallel_ranges(response.rows, 32, [&](int begin, int end) {
        // Each range of rows has its own sums, since fill overwrites them for every row.
        ColumnSums sums(response.cols);
        for (int y = begin; y < end; ++y) {
            sums.fill(gradients, y);
            calcMinEigenValueLine(sums, response.ptr<float>(y));
        }
    });
    return response;
}

// Chooses corners cell by cell, and takes each chosen one's surroundings out of the response.
class Selection {
public:
    Selection(cv::Mat response, const CornerGrid& grid) : response_(std::move(response)), grid_(grid) {}

    void search(const cv::Rect& cell) {
        // An attempt that only meets a corner chosen before counts too, so a cell may give fewer
        // points than per_cell.
        for (int attempt = 0; attempt < grid_.per_cell; ++attempt) {
            double strength = 0;
            Corner corner{};
            cv::minMaxLoc(response_(cell), nullptr, &strength, nullptr, &corner.position);
            if (strength <= 0) return;
            corner.strength = static_cast<float>(strength);
            // The maximum was found relative to the cell.
            corner.position += cell.tl();
            add(corner, cell);
        }
    }

    std::vector<cv::Point2f> points() const {
        std::vector<cv::Point2f> points;
        for (const Corner& corner : chosen_) points.emplace_back(corner.position);
        return points;
    }

private:
    bool close(cv::Point a, cv::Point b) const { return (a - b).dot(a - b) < grid_.min_distance * grid_.min_distance; }

    void add(const Corner& corner, const cv::Rect& cell) {
        const auto near = std::find_if(chosen_.begin(), chosen_.end(),
                                       [&](const Corner& other) { return close(other.position, corner.position); });
        if (near != chosen_.end()) {
            if (near->strength < corner.strength) *near = corner;
            // This is the new place if the corner was just replaced, else the old one. Either way
            // the maximum just found is wiped out, being closer than min_distance, and the next
            // attempt finds another.
            clear(near->position, cell);
        } else if (static_cast<int>(chosen_.size()) < grid_.max_points) {
            chosen_.push_back(corner);
            clear(corner.position, cell);
        } else {
            replace_weakest(corner, cell);
        }
    }

    void replace_weakest(const Corner& corner, const cv::Rect& cell) {
        const auto weakest = std::min_element(chosen_.begin(), chosen_.end(),
                                              [](const Corner& a, const Corner& b) { return a.strength < b.strength; });
        if (weakest == chosen_.end() || weakest->strength >= corner.strength) {
            // Maxima come in falling order, so nothing left in this cell can beat the weakest
            // either; the zeros end its search.
            response_(cell) = cv::Scalar(0);
            return;
        }
        *weakest = corner;
        clear(corner.position, cell);
    }

    void clear(cv::Point around, const cv::Rect& cell) {
        const int reach = grid_.min_distance;
        // Stays within the cell; a corner too close in the next cell is caught by the look through
        // chosen_ in add.
        const cv::Rect near = cell & cv::Rect(around.x - reach, around.y - reach, 2 * reach + 1, 2 * reach + 1);
        for (int y = near.y; y < near.br().y; ++y)
            for (int x = near.x; x < near.br().x; ++x)
                if (close({x, y}, around)) response_.at<float>(y, x) = 0;
    }

    cv::Mat response_;
    const CornerGrid& grid_;
    std::vector<Corner> chosen_;
};

// Where cell `index` of `count` begins: the first ones are larger where the length does not divide evenly.
int cell_start(int index, int count, int length) { return index * (length / count) + std::min(index, length % count); }

} // namespace

int twice_smaller_eigenvalue(int a, int b, int c) {
    const int u = std::abs(a - c), v = std::abs(2 * b);
    const int more = std::max(u, v), less = std::min(u, v);
    // Approximates the root of u * u + v * v in whole numbers, rounded up. For a = 900, b = 200, c
    // = 600, u is 300 and v is 400: (217 * 400 + 145 * 300 + 255) >> 8 = 509 instead of 500, which
    // gives 991 instead of 1000.
    const int root = 53 * more < 128 * less ? (217 * more + 145 * less + 255) >> 8 : more + ((51 * less + 255) >> 8);
    // The estimate may exceed a + c; the limit keeps the result from going below 0.
    return a + c - std::min(root, a + c);
}

std::vector<cv::Point2f> calcHarrisMinEigenValue3x3(const Gradients& gradients, const CornerGrid& grid) {
    const cv::Size area(gradients.x.cols - 2 * kBorder, gradients.x.rows - 2 * kBorder);
    if (area.width <= 0 || area.height <= 0) return {};
    Selection selection(corner_response(gradients), grid);
    for (int row = 0; row < grid.rows; ++row)
        for (int col = 0; col < grid.cols; ++col) {
            const cv::Point from(cell_start(col, grid.cols, area.width), cell_start(row, grid.rows, area.height));
            const cv::Point to(cell_start(col + 1, grid.cols, area.width), cell_start(row + 1, grid.rows, area.height));
            const cv::Rect cell = cv::Rect(from, to) + cv::Point(kBorder, kBorder);
            // With more cells than pixels along a side, some are empty and have no maximum to look
            // for.
            if (!cell.empty()) selection.search(cell);
        }
    return selection.points();
}

} // namespace nyxe::registration
