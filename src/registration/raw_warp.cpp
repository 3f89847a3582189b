/*
 * Turns a homography into offsets for each position, and offsets into coordinates that remap can
 * read. Ordinary images go through get_homo_offset and then convert2Maps, while resample_rawimage
 * takes the offsets directly and moves a Bayer frame in cells of 2 x 2 samples. An offset that is
 * not finite counts as 0, so that position keeps its own content.
 */
#include "registration/raw_warp.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

float finite(float value) { return std::isfinite(value) ? value : 0.0f; }

// The samples of one row parity as pixels of two channels: a Bayer cell moves as a whole, each colour within its own
// plane.
cv::Mat row_pairs(const cv::Mat& frame, int parity) {
    // The doubled step skips the rows of the other parity, and two neighbouring samples become the
    // two channels. Nothing is copied: what is written to this view lands in the frame itself. An
    // odd last row or column is left out.
    return {frame.rows / 2, frame.cols / 2, CV_16UC2, const_cast<std::uint8_t*>(frame.ptr(parity)), 2 * frame.step};
}

} // namespace

void get_homo_offset(const Homography& homo, cv::Mat& offsetX, cv::Mat& offsetY) {
    QV_ASSERT(offsetX.type() == CV_32FC1);
    QV_ASSERT(offsetY.type() == CV_32FC1);
    const auto xs = view_of<float>(offsetX);
    const auto ys = view_of<float>(offsetY);
    const auto& h = homo;
    parallel_rows(xs.height(), xs.width(), [&](int y) {
        for (int x = 0; x < xs.width(); ++x) {
            const auto w = static_cast<float>(1.0 / (h[8] + (h[6] * x + h[7] * y)));
            // A denominator of 0 makes w infinite and a negative one makes it negative; either way
            // the position stays where it is.
            const bool ahead = w > 0 && std::isfinite(w);
            const auto to_x = static_cast<float>(h[2] + (h[0] * x + h[1] * y));
            const auto to_y = static_cast<float>(h[5] + (h[3] * x + h[4] * y));
            xs.at(x, y) = ahead ? finite(w * to_x - static_cast<float>(x)) : 0.0f;
            ys.at(x, y) = ahead ? finite(w * to_y - static_cast<float>(y)) : 0.0f;
        }
    });
}

void convert2Maps(const cv::Mat& offsetX, const cv::Mat& offsetY, cv::Mat& mapX, cv::Mat& mapY) {
    QV_ASSERT(offsetX.type() == CV_32FC1);
    mapX.create(offsetX.size(), CV_32FC1);
    mapY.create(offsetX.size(), CV_32FC1);
    const auto width = static_cast<float>(offsetX.cols - 1);
    const auto height = static_cast<float>(offsetX.rows - 1);
    parallel_rows(offsetX.rows, offsetX.cols, [&](int y) {
        const auto* dx = offsetX.ptr<float>(y);
        const auto* dy = offsetY.ptr<float>(y);
        auto* xs = mapX.ptr<float>(y);
        auto* ys = mapY.ptr<float>(y);
        for (int x = 0; x < offsetX.cols; ++x) {
            // The offset has to be made finite first, because std::clamp does not stop a NaN.
            xs[x] = std::clamp(finite(dx[x]) + static_cast<float>(x), 0.0f, width);
            ys[x] = std::clamp(finite(dy[x]) + static_cast<float>(y), 0.0f, height);
        }
    });
}

void resample_rawimage(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY) {
    // Bands read from all over src while others are being written, so the two must not share
    // storage.
    QV_ASSERT(src.size() == dst.size() && src.data != dst.data);
    constexpr int kBand = 32;         // rows of cells
    constexpr float kCellsAPixel = 2; // of a thumbnail
    const cv::Size cells(src.cols / 2, src.rows / 2);
    const EnlargedPlane<float> xs(offsetX, cells.width, cells.height);
    const EnlargedPlane<float> ys(offsetY, cells.width, cells.height);
    const auto place = [&](int cell, float offset, int count) {
        // A thumbnail pixel spans two cells: an offset of 1.5 takes cell 10 to 13.
        return std::clamp(static_cast<float>(cell) + kCellsAPixel * finite(offset), 0.0f,
                          static_cast<float>(count - 1));
    };
    parallel_ranges(cells.height, kBand, [&](int begin, int end) {
        std::vector<float> scratch, dx(static_cast<std::size_t>(cells.width)), dy(dx.size());
        // Holds the rows of this band only, but its coordinates count cells of the whole source.
        cv::Mat map(end - begin, cells.width, CV_32FC2);
        for (int y = begin; y < end; ++y) {
            xs.row(y, scratch, dx.data());
            ys.row(y, scratch, dy.data());
            auto* to = map.ptr<cv::Vec2f>(y - begin);
            for (int x = 0; x < cells.width; ++x) {
                const auto i = static_cast<std::size_t>(x);
                to[x] = {place(x, dx[i], cells.width), place(y, dy[i], cells.height)};
            }
        }
        for (const int parity : {0, 1}) {
            // The band already has the size and type of the result, so remap fills dst in place
            // instead of allocating a new image.
            cv::Mat band = row_pairs(dst, parity).rowRange(begin, end);
            cv::remap(row_pairs(src, parity), band, map, cv::noArray(), cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        }
    });
}

} // namespace nyxe
