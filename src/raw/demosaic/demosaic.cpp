#include "raw/demosaic.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "raw/demosaic/mosaic.h"

namespace nyxe {

namespace {

void bilinear(const cv::Mat& frame, int bayer, cv::Mat& rgb) {
    // OpenCV names the pattern by its second row and column.
    constexpr int kConversions[4] = {cv::COLOR_BayerBG2RGB, cv::COLOR_BayerGB2RGB, cv::COLOR_BayerGR2RGB,
                                     cv::COLOR_BayerRG2RGB};
    constexpr int kBand = 128;
    const int conversion = kConversions[is_bayer_order(bayer) ? bayer : 0];
    // In bands with two rows of their neighbours, since it leaves out the first and the last row.
    parallel_each((frame.rows + kBand - 1) / kBand, [&](int band) {
        const int top = band * kBand, bottom = std::min(top + kBand, frame.rows);
        const int above = std::min(top, 2), below = std::min(frame.rows - bottom, 2);
        cv::Mat colours;
        cv::cvtColor(frame.rowRange(top - above, bottom + below), colours, conversion);
        colours.rowRange(above, colours.rows - below).copyTo(rgb.rowRange(top, bottom));
    });
}

} // namespace

void place_samples(const Mosaic& mosaic, cv::Mat& rgb) {
    parallel_rows(mosaic.height(), mosaic.width(), [&](int y) {
        const std::uint16_t* samples = mosaic.row(y);
        auto* out = rgb.ptr<cv::Vec3w>(y);
        const int colours[2] = {mosaic.colour(0, y), mosaic.colour(1, y)};
        for (int x = 0; x < mosaic.width(); ++x) out[x][colours[x & 1]] = samples[x];
    });
}

void border_interpolate(const Mosaic& mosaic, int width, Mean mean, cv::Mat& rgb) {
    const auto fill = [&](int x, int y) {
        int sum[3] = {}, count[3] = {};
        for (int row = std::max(y - 1, 0); row < std::min(y + 2, mosaic.height()); ++row)
            for (int column = std::max(x - 1, 0); column < std::min(x + 2, mosaic.width()); ++column) {
                const int colour = mosaic.colour(column, row);
                sum[colour] += mosaic.row(row)[column];
                ++count[colour];
            }
        for (int colour = 0; colour < 3; ++colour)
            if (colour != mosaic.colour(x, y) && count[colour] > 0)
                rgb.at<cv::Vec3w>(y, x)[colour] = static_cast<std::uint16_t>(
                    (sum[colour] + (mean == Mean::kRounded ? count[colour] / 2 : 0)) / count[colour]);
    };
    for (int y = 0; y < mosaic.height(); ++y) {
        const bool inside = y >= width && y < mosaic.height() - width;
        for (int x = 0; x < mosaic.width(); ++x) {
            if (inside && x == width) x = std::max(mosaic.width() - width, x);
            fill(x, y);
        }
    }
}

cv::Mat demosaic(const cv::Mat& frame, int bayer, DemosaicMethod method) {
    QV_ASSERT(frame.type() == CV_16UC1 && frame.rows % 2 == 0 && frame.cols % 2 == 0);
    cv::Mat rgb(frame.size(), CV_16UC3);
    if (method == DemosaicMethod::kBilinear) {
        bilinear(frame, bayer, rgb);
        return rgb;
    }
    const Mosaic mosaic(frame, bayer);
    place_samples(mosaic, rgb);
    switch (method) {
    case DemosaicMethod::kPpg: PPG_Demosaic(mosaic, rgb); break;
    case DemosaicMethod::kRcd: RCD_Demosaic(mosaic, rgb); break;
    default: AHD_Demosaic(mosaic, rgb);
    }
    return rgb;
}

} // namespace nyxe
