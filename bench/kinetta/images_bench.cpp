// The image kernels on a camera's preview picture, on one core.
#include <vector>

#include "kinetta/images.h"
#include "timing.h"

int main() {
    using namespace nyxe;
    constexpr int kWidth = 1920;
    constexpr int kHeight = 1440;
    // NV21 keeps one pair of chroma bytes for 2 x 2 pixels: half the rows, each as long in bytes
    // as a row of gray.
    cv::Mat gray(kHeight, kWidth, CV_8UC1), pixels(kHeight, kWidth, CV_8UC3), chroma(kHeight / 2, kWidth, CV_8UC1);
    // The references make the loop fill these very pictures. The upper bound is exclusive, so
    // values go from 0 to 255.
    for (cv::Mat& image : {std::ref(gray), std::ref(pixels), std::ref(chroma)}) cv::randu(image, 0, 256);
    // Shared by all kernels below, each overwriting what the last one left. Three bytes to a pixel
    // is the largest output, that of a whole colour picture.
    cv::Mat out(kHeight, kWidth, CV_8UC3), work(kHeight, 12 * kWidth, CV_8UC1);
    // The yardstick is one plane of 2764800 bytes, also for the kernels that read or write three
    // channels.
    const double copy = fastest([&] { std::memcpy(out.data, gray.data, gray.total()); });
    std::printf("%-28s %8.2f ms\n", "plain copy of one plane", copy);
    const OvlxImage yuv = {kPixelsNv21, kWidth, kHeight, {gray.data, chroma.data}, {kWidth, kWidth}};
    const OvlxImage bgr = {kPixelsBgr, kWidth, kHeight, {pixels.data}, {3 * kWidth}};
    const OvlxImage whole = {kPixelsBgr, kWidth, kHeight, {out.data}, {3 * kWidth}};
    const OvlxImage small = {kPixelsBgr, 320, 320, {out.data}, {960}};
    // The chroma follows the 102400 bytes of luma directly in the same memory.
    const OvlxImage small_yuv = {kPixelsNv21, 320, 320, {out.data, out.data + 320 * 320}, {320, 320}};
    const int work_size = static_cast<int>(work.total());

    // A quarter turn swaps the sides: rows of the output are 1440 bytes long and there are 1920 of
    // them.
    report("turn by 90 degrees", gray, copy,
           [&] { kinetta_RotatePlane8(90, gray.data, kWidth, kWidth, kHeight, out.data, kHeight, kHeight, kWidth); });
    report("turn by 180 degrees", gray, copy,
           [&] { kinetta_RotatePlane8(180, gray.data, kWidth, kWidth, kHeight, out.data, kWidth, kWidth, kHeight); });
    report("camera picture to colours", gray, copy, [&] { kinetta_SemiPlanar802To201(&yuv, &whole); });
    report("swap red and blue", gray, copy, [&] { kinetta_Reorder24(pixels.data, out.data, kWidth, kHeight); });
    report("mean 3 x 3", gray, copy,
           [&] { kinetta_BoxFilterU8(gray.data, out.data, work.data, 3, kWidth, kHeight, kWidth); });
    report("mean 15 x 15", gray, copy,
           [&] { kinetta_BoxFilterU8(gray.data, out.data, work.data, 15, kWidth, kHeight, kWidth); });
    report("binomial blur 5 x 5", gray, copy,
           [&] { kinetta_GaussianBlur5x5(gray.data, out.data, work.data, kWidth, kHeight); });
    report("maximum 3 x 3", gray, copy, [&] { kinetta_Dilate3x3(gray.data, out.data, work.data, kWidth, kHeight); });
    report("median 3 x 3", gray, copy, [&] { kinetta_Median3x3(gray.data, out.data, kWidth, kHeight); });
    // Exactly half of each side, so four pixels fall to one.
    report("one plane to 960 x 720", gray, copy, [&] {
        kinetta_Resize_A(work.data, work_size, gray.data, kWidth, kHeight, kWidth, out.data, 960, 720, 960);
    });
    // Row steps are in bytes: 3 x 960 = 2880.
    report("colours to 960 x 720", gray, copy, [&] {
        kinetta_Resize_D(work.data, work_size, pixels.data, kWidth, kHeight, 3 * kWidth, out.data, 960, 720, 2880);
    });
    // Shrinks 6 times across but 4.5 times down, so this also covers a ratio that isn't whole.
    report("colours to 320 x 320 means", gray, copy, [&] { kinetta_Resize_C(&bgr, &small); });
    report("camera picture to means", gray, copy, [&] { kinetta_ResizeYuv802(&yuv, &small_yuv); });
}
