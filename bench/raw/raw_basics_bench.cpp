// The operations that touch every sample of a 12-megapixel frame.
#include "base/log.h"
#include "raw/lens_shading.h"
#include "raw/raw_filters.h"
#include "raw/raw_scale.h"
#include "raw/thumbnail.h"
#include "raw/wavelet_denoise.h"
#include "registration/raw_warp.h"
#include "timing.h"

// Times operations that visit a whole RAW frame, each against a plain parallel copy of the same
// 4096 x 3072 samples. The setup comes first, then the copy, whose time is the divisor in each
// later ratio. `frame` describes the memory of `samples` without owning it, so both names see the
// same data. The order matters: `map` goes to lsc_resize before apply_lsc_digitalgain takes it.
int main() {
    using namespace nyxe;
    PRAX_qv::setLogLevel(0);
    cv::Mat samples(3072, 4096, CV_16UC1);
    cv::randu(samples, 64, 1024);
    _tag_RAWImage frame;
    frame.data = samples.ptr<std::uint16_t>();
    frame.width = samples.cols;
    frame.height = samples.rows;
    // In bytes, not samples: 4096 samples of two bytes give 8192.
    frame.step = static_cast<int>(samples.step);
    frame.depth = 14;
    const float wb[3] = {1.9f, 1.0f, 1.6f};
    cv::Mat map(samples.size(), CV_16UC1);
    cv::Mat other(samples.size(), CV_16UC1);
    const double copy = plain_copy(samples);
    std::printf("%-28s %8.2f ms\n", "plain copy", copy);

    report("bit depth", samples, copy, [&] { ConvertRawToCertainBit(samples, other, 10, 14); });
    // Source and destination are the same, so each of the 20 runs starts from what the last one
    // left.
    report("raw scaling", samples, copy, [&] { scaleRaw(samples, samples, 14, 1.01f); });
    report("output conversion", samples, copy, [&] { revert_scale_colors(other, wb, 0, 1.0f, 14); });
    report("lens shading map", samples, copy, [&] { lsc_resize(_tag_KEL_LenshadingTable(), map, 0, wb); });
    report("lens shading", samples, copy, [&] { apply_lsc_digitalgain(frame, map); });

    // Refills the same memory, so frame.data stays valid. The values stay below 16384, the end of
    // 14 bits.
    cv::randu(samples, 64, 16000);
    const cv::Mat offsets(768, 1024, CV_32FC1, cv::Scalar(3.3));
    cv::Mat slope = offsets.clone();
    // Offsets grow from 3.3 in column 0 to 13.53 in column 1023, so neighbours differ, unlike in
    // `offsets`.
    for (int x = 0; x < slope.cols; ++x) slope.col(x) += 0.01 * x;
    report("warp, one offset", samples, copy, [&] { resample_rawimage(samples, other, offsets, offsets); });
    report("warp", samples, copy, [&] { resample_rawimage(samples, other, slope, slope); });
    cv::Mat gray;
    report("half-size gray", samples, copy, [&] { RAWImage_G_downsample(frame, gray); });
    cv::Mat scaled(768, 1024, CV_8UC3);
    cv::Mat plain(768, 1024, CV_8UC3);
    report("thumbnails", samples, copy, [&] { split_raw_bgr_down4(samples, scaled, plain, 0, ThumbnailLook()); });
    report("green balance", samples, copy, [&] { raw_GIC(samples, other, 128, 14, 0, GreenNeighbours::kWide); });
    report("wavelet filter", samples, copy, [&] { wavelet_denoise_raw(samples, 3, 14); });
}
