/*
 * Checks the frame and hands it to the method that was asked for. The bilinear one goes through
 * OpenCV and writes all three colours itself; the others share a `Mosaic` and fill in what is
 * missing around the samples placed beforehand.
 */
#include "raw/demosaic.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "raw/demosaic/mosaic.h"

namespace nyxe {

using namespace raw;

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
        // Two rows and not one, so that every band starts on an even row and the same conversion
        // fits its pattern.
        const int above = std::min(top, 2), below = std::min(frame.rows - bottom, 2);
        cv::Mat colours;
        cv::cvtColor(frame.rowRange(top - above, bottom + below), colours, conversion);
        colours.rowRange(above, colours.rows - below).copyTo(rgb.rowRange(top, bottom));
    });
}

} // namespace

cv::Mat demosaic(const cv::Mat& frame, int bayer, DemosaicMethod method) {
    QV_ASSERT(frame.type() == CV_16UC1 && frame.rows % 2 == 0 && frame.cols % 2 == 0);
    cv::Mat rgb(frame.size(), CV_16UC3);
    if (method == DemosaicMethod::kBilinear) {
        bilinear(frame, bayer, rgb);
        return rgb;
    }
    const Mosaic mosaic(frame, bayer);
    // Has to come first: the new picture holds no defined values, and the methods leave the
    // samples' own colours alone or read them from it.
    place_samples(mosaic, rgb);
    switch (method) {
    case DemosaicMethod::kPpg: PPG_Demosaic(mosaic, rgb); break;
    case DemosaicMethod::kRcd: RCD_Demosaic(mosaic, rgb); break;
    // Also takes any value that the enumeration does not name.
    default: AHD_Demosaic(mosaic, rgb);
    }
    return rgb;
}

} // namespace nyxe
