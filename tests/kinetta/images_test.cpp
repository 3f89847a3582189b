/*
 * Checks the picture functions by doing the same work with OpenCV or with a few plain loops and
 * comparing the results. Turning, reordering, extremes, median and blur have to agree to the byte;
 * colour conversion and most scaling get a tolerance for their coarser arithmetic. Pictures are
 * random but repeatable, and are handed over as bare pointers with row lengths, often with spare
 * columns that show writes behind a row. Most groups end with calls that must be refused, telling
 * missing buffers from unsuitable sizes.
 */
#include "kinetta/images.h"

#include <vector>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "kinetta/turned.h"
#include "ostrel/ostrel_test.h"

using namespace nyxe;
using nyxe::testing::turned;

namespace {

// A fixed seed gives the same picture in every run. The upper bound 256 is not itself drawn, so
// values are 0 to 255.
cv::Mat noise(int width, int height, int type = CV_8UC1, int seed = 1) {
    cv::Mat image(height, width, type);
    cv::RNG(static_cast<std::uint64_t>(seed)).fill(image, cv::RNG::UNIFORM, 0, 256);
    return image;
}

// Soft, as photographs are, so that rounding and half a pixel stay small.
cv::Mat picture(int width, int height, int type) {
    cv::Mat image;
    // A few random points are stretched to the full size: a width of 400 starts from 4 columns.
    cv::resize(noise(width / 200 + 2, height / 200 + 2, type), image, {width, height}, 0, 0, cv::INTER_CUBIC);
    return image;
}

// Sizes are compared first because cv::norm() throws when they differ.
bool same(const cv::Mat& a, const cv::Mat& b) { return a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) == 0; }

// Points into the image without holding it, so the cv::Mat has to outlive the result. The row
// length is in bytes.
OvlxImage describe(const cv::Mat& image, std::uint32_t format) {
    return {format, image.cols, image.rows, {image.data}, {static_cast<int>(image.step)}};
}

// A camera's two-plane picture, its planes apart and with padded rows.
struct SemiPlanar {
    cv::Mat luma, chroma; // chroma: one two-channel pixel a pair
    OvlxImage image;

    // The planes are made 6 and 5 pixels too wide and then cut to views, which leaves padding
    // behind each row. The view starts at the same address and keeps the row length, so what image
    // has taken before the cut stays right. image is declared last because it reads both planes.
    // Copies of a SemiPlanar share the same pixels.
    SemiPlanar(int width, int height, std::uint32_t format = kPixelsNv21)
        : luma(height, width + 6, CV_8UC1, cv::Scalar(0)),
          chroma(height / 2, width / 2 + 5, CV_8UC2, cv::Scalar(0)), image{format,
                                                                           width,
                                                                           height,
                                                                           {luma.data, chroma.data},
                                                                           {static_cast<int>(luma.step),
                                                                            static_cast<int>(chroma.step)}} {
        luma = luma.colRange(0, width);
        chroma = chroma.colRange(0, width / 2);
    }

    // The picture as OpenCV sees it, in blue, green, red.
    cv::Mat bgr() const {
        cv::Mat wide, planes[2], ycrcb, out;
        // Each chroma pair is repeated over its 2 by 2 pixels, without blending.
        cv::resize(chroma, wide, luma.size(), 0, 0, cv::INTER_NEAREST);
        cv::split(wide, planes);
        const bool cr_first = image.pixelFormat == kPixelsNv21;
        // OpenCV wants Cr before Cb. Nv21 already has them so; for the other format the two planes
        // change places.
        const std::vector<cv::Mat> order = {luma, planes[cr_first ? 0 : 1], planes[cr_first ? 1 : 0]};
        cv::merge(order, ycrcb);
        cv::cvtColor(ycrcb, out, cv::COLOR_YCrCb2BGR);
        return out;
    }
};

SemiPlanar camera_picture(int width, int height, std::uint32_t format) {
    SemiPlanar out(width, height, format);
    // Size and type match, so copyTo() writes into the existing plane. If it had to allocate,
    // out.image would still point to the old memory.
    picture(width, height, CV_8UC1).copyTo(out.luma);
    picture(width / 2, height / 2, CV_8UC2).copyTo(out.chroma);
    return out;
}

} // namespace

TEST(Images, TurnLikeOpenCv) {
    for (const cv::Size size : {cv::Size(70, 41), cv::Size(2, 1), cv::Size(33, 64)})
        for (const int angle : {90, 180, 270}) {
            const cv::Mat plane = noise(size.width, size.height);
            const cv::Mat expected = turned(plane, angle);
            // Three spare columns of sevens show whether a row is written beyond its width.
            cv::Mat out(expected.rows, expected.cols + 3, CV_8UC1, cv::Scalar(7));
            kinetta_RotatePlane8(angle, plane.data, plane.cols, plane.cols, plane.rows, out.data, out.cols,
                                 expected.cols, expected.rows);
            EXPECT_TRUE(same(out.colRange(0, expected.cols), expected)) << size << angle;
            EXPECT_EQ(cv::countNonZero(out.colRange(expected.cols, out.cols) != 7), 0);

            const cv::Mat pairs = noise(size.width, size.height, CV_8UC2);
            cv::Mat turned_pairs(expected.size(), CV_8UC2);
            // For pairs, row lengths and widths count bytes, hence twice the columns; heights
            // remain rows.
            kinetta_RotatePlane16(angle, pairs.data, 2 * pairs.cols, 2 * pairs.cols, pairs.rows, turned_pairs.data,
                                  2 * expected.cols, 2 * expected.cols, expected.rows);
            EXPECT_TRUE(same(turned_pairs, turned(pairs, angle))) << size << angle;
        }
    const cv::Mat plane = noise(4, 4);
    cv::Mat untouched(4, 4, CV_8UC1, cv::Scalar(7));
    // Angles other than 90, 180 and 270 leave the target alone, and 360 is not taken as a full
    // turn. The same goes for a null source and a negative width below.
    for (const int angle : {0, 45, 360}) kinetta_RotatePlane8(angle, plane.data, 4, 4, 4, untouched.data, 4, 4, 4);
    kinetta_RotatePlane8(90, nullptr, 4, 4, 4, untouched.data, 4, 4, 4);
    kinetta_RotatePlane8(90, plane.data, 4, -4, 4, untouched.data, 4, 4, 4);
    EXPECT_EQ(cv::countNonZero(untouched != 7), 0);
}

TEST(Images, ConvertLikeOpenCv) {
    for (const std::uint32_t format : {kPixelsNv12, kPixelsNv21}) {
        const SemiPlanar source = camera_picture(150, 38, format);
        cv::Mat out(39, 151, CV_8UC3, cv::Scalar::all(7)); // the odd last column and row keep their bytes
        OvlxImage target = describe(out, kPixelsBgr);
        target.height = 39;
        // A copy whose image can be passed without const; the pixels are still those of source.
        SemiPlanar larger = source;
        const auto convert = format == kPixelsNv12 ? kinetta_SemiPlanar801To201 : kinetta_SemiPlanar802To201;
        const auto other = format == kPixelsNv12 ? kinetta_SemiPlanar802To201 : kinetta_SemiPlanar801To201;
        ASSERT_EQ(convert(&larger.image, &target), 0);
        EXPECT_LE(cv::norm(out(cv::Rect(0, 0, 150, 38)), source.bgr(), cv::NORM_INF), 3); // 5 bits a factor
        EXPECT_EQ(cv::norm(out.col(150), cv::Mat(39, 1, CV_8UC3, cv::Scalar::all(7)), cv::NORM_INF), 0);
        EXPECT_EQ(cv::norm(out.row(38), cv::Mat(1, 151, CV_8UC3, cv::Scalar::all(7)), cv::NORM_INF), 0);
        // Each function takes one order of chroma and refuses the other, instead of giving swapped
        // colours.
        EXPECT_EQ(other(&larger.image, &target), kImageRefused);
        EXPECT_EQ(convert(nullptr, &target), kImageMissing);
    }
    const cv::Mat pixels = noise(37, 3, CV_8UC3);
    cv::Mat expected, swapped(pixels.size(), CV_8UC3);
    cv::cvtColor(pixels, expected, cv::COLOR_BGR2RGB);
    ASSERT_EQ(kinetta_Reorder24(pixels.data, swapped.data, 37, 3), 0);
    EXPECT_TRUE(same(swapped, expected));
    // In place, and twice gives the original back: exchanging the first and third byte undoes
    // itself.
    ASSERT_EQ(kinetta_Reorder24(swapped.data, swapped.data, 37, 3), 0);
    EXPECT_TRUE(same(swapped, pixels));
    EXPECT_EQ(kinetta_Reorder24(pixels.data, swapped.data, 0, 3), kImageRefused);
}

// Vector and single-pixel code give the same bytes, at the ends of the range too.
TEST(Images, ConversionRoundsDownAndSaturates) {
    // 18 columns are not a multiple of 8 or 16, so the last column, checked below, comes after the
    // last full vector of such a size.
    SemiPlanar source(18, 2, kPixelsNv12);
    cv::Mat out(2, 18, CV_8UC3);
    const OvlxImage target = describe(out, kPixelsBgr);
    // Second row: red would be 255 + 1.402 * 127 = 433 and is held at 255, while green is 255 -
    // 0.714 * 127, about 164. Third row: blue would be negative and becomes 0, green is 0.344 *
    // 128 = 44. The last row is one step from grey in both chroma values.
    const struct {
        int y, cb, cr;
        cv::Vec3b bgr;
    } cases[] = {{128, 128, 128, {128, 128, 128}},
                 {255, 128, 255, {255, 164, 255}},
                 {0, 0, 128, {0, 44, 0}},
                 {100, 129, 127, {102, 100, 99}}};
    for (const auto& c : cases) {
        // Assigning a number fills the plane in place, so the pointers in source.image remain
        // valid.
        source.luma = c.y;
        source.chroma = cv::Scalar(c.cb, c.cr);
        ASSERT_EQ(kinetta_SemiPlanar801To201(&source.image, &target), 0);
        EXPECT_EQ(out.at<cv::Vec3b>(0, 0), c.bgr);
        EXPECT_EQ(out.at<cv::Vec3b>(1, 17), c.bgr);
    }
}

TEST(Filters, MeanAgreesWithOpenCvAndMayWriteInPlace) {
    // effective is the kernel really used: one wider than the picture shrinks to the largest odd
    // number that fits the width, 9 to 5 for a width of 6. The height does not limit it: 5 rows
    // still get 7, and 4 rows get 257.
    for (const auto& [width, height, kernel, effective] :
         {std::array{100, 40, 3, 3}, {31, 9, 9, 9}, {6, 12, 9, 5}, {7, 5, 9, 7}, {300, 4, 257, 257}}) {
        cv::Mat plane = noise(width + 5, height);
        const cv::Mat inside = plane.colRange(0, width);
        cv::Mat expected;
        // The clone matters: on a view, OpenCV would take the spare columns as neighbours instead
        // of repeating the edge.
        cv::blur(inside.clone(), expected, {effective, effective}, {-1, -1}, cv::BORDER_REPLICATE);
        // Room for 2 + kernel sums of 32 bits for each column, counted with the kernel asked for,
        // not the one used.
        std::vector<std::uint32_t> work(static_cast<std::size_t>(width * (2 + kernel)));
        cv::Mat out(plane.size(), CV_8UC1);
        const auto filter = [&](std::uint8_t* target) {
            return kinetta_BoxFilterU8(plane.data, target, reinterpret_cast<std::uint8_t*>(work.data()), kernel, width,
                                       height, width + 5);
        };
        ASSERT_EQ(filter(out.data), 0);
        cv::Mat low;
        // Signed 16-bit differences keep a result above OpenCV's visible as a negative number; in
        // bytes it would be cut to 0.
        cv::subtract(expected, out.colRange(0, width), low, {}, CV_16S);
        double least = 0, most = 0;
        cv::minMaxLoc(low, &least, &most);
        EXPECT_GE(least, 0) << width << " " << kernel;
        EXPECT_LE(most, 2) << width << " " << kernel; // truncated twice
        // Target and source are the same now. inside is a view of plane, so it shows the new
        // pixels.
        ASSERT_EQ(filter(plane.data), 0);
        EXPECT_TRUE(same(inside, out.colRange(0, width)));
    }
    std::uint8_t plane[16] = {}, work[64];
    // An even kernel is refused, and so is a height of 3 in the next call, though 4 rows are
    // enough above.
    EXPECT_EQ(kinetta_BoxFilterU8(plane, plane, work, 4, 4, 4, 4), kImageRefused);
    EXPECT_EQ(kinetta_BoxFilterU8(plane, plane, work, 3, 4, 3, 4), kImageRefused);
    // The kernel is even here too, yet the answer is kImageMissing: null pointers are looked for
    // first.
    EXPECT_EQ(kinetta_BoxFilterU8(plane, plane, nullptr, 4, 1, 1, 4), kImageMissing);
}

TEST(Filters, ExtremesAndMedianAgreeWithOpenCv) {
    // 2 by 2 has no inner pixels at all, and 3 by 17 has a single inner column.
    for (const cv::Size size : {cv::Size(70, 33), cv::Size(2, 2), cv::Size(3, 17)}) {
        const cv::Mat plane = noise(size.width, size.height);
        const cv::Mat block = cv::Mat::ones(3, 3, CV_8U);
        cv::Mat expected, out = plane.clone(), work(size, CV_8UC1);
        cv::dilate(plane, expected, block);
        // Source and target are the same plane; the work plane, as large as the picture, makes
        // that possible.
        ASSERT_EQ(kinetta_Dilate3x3(out.data, out.data, work.data, size.width, size.height), 0);
        EXPECT_TRUE(same(out, expected)) << size;
        plane.copyTo(out);
        cv::erode(plane, expected, block);
        ASSERT_EQ(kinetta_Erode3x3(out.data, out.data, work.data, size.width, size.height), 0);
        EXPECT_TRUE(same(out, expected)) << size;

        cv::medianBlur(plane, expected, 3);
        const cv::Rect inner(1, 1, size.width - 2, size.height - 2);
        cv::Mat framed = plane.clone(); // the frame stays as it was
        // The median is taken from OpenCV for inner pixels alone. At 2 by 2 the inner rectangle is
        // empty and the picture must come back unchanged.
        if (inner.area() > 0) expected(inner).copyTo(framed(inner));
        ASSERT_EQ(kinetta_Median3x3(plane.data, out.data, size.width, size.height), 0);
        EXPECT_TRUE(same(out, framed)) << size;
    }
}

TEST(Filters, BlurRoundsDownOnceEachWay) {
    for (const cv::Size size : {cv::Size(40, 30), cv::Size(4, 4), cv::Size(3, 9), cv::Size(9, 3)}) {
        const cv::Mat plane = noise(size.width, size.height);
        cv::Mat out = plane.clone(), work(size, CV_8UC1), expected = plane.clone();
        // Weights 1, 4, 6, 4, 1 over 16, rounded down. The first and last two rows have no full
        // set of neighbours and keep their values, so with fewer than 5 rows nothing changes.
        const auto blur = [](const cv::Mat& in, cv::Mat& to) { // down the columns
            // A copy, because the second call below reads and writes the same picture, and changed
            // rows must not enter later sums.
            const cv::Mat source = in.clone();
            const int factors[] = {1, 4, 6, 4, 1};
            for (int y = 2; y < in.rows - 2; ++y)
                for (int x = 0; x < in.cols; ++x) {
                    int sum = 0;
                    for (int i = 0; i < 5; ++i) sum += factors[i] * source.at<std::uint8_t>(y + i - 2, x);
                    to.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(sum / 16);
                }
        };
        blur(plane, expected);
        // Turned on its side, the same loop blurs along the rows. It works on bytes that the first
        // pass has already rounded down, so doing both at once would give other results.
        cv::Mat across = expected.t();
        blur(across, across);
        ASSERT_EQ(kinetta_GaussianBlur5x5(out.data, out.data, work.data, size.width, size.height), 0);
        EXPECT_TRUE(same(out, across.t())) << size;
    }
}

TEST(Resize, BilinearAgreesWithOpenCv) {
    const cv::Mat plane = picture(200, 150, CV_8UC1);
    // One larger, one smaller, one the same size, and a single pixel.
    for (const cv::Size size : {cv::Size(320, 320), cv::Size(99, 61), cv::Size(200, 150), cv::Size(1, 1)}) {
        cv::Mat expected, out(size, CV_8UC1);
        cv::resize(plane, expected, size);
        // Five 16-bit numbers for each target column, 10 bytes; one byte less must be refused, as
        // the last check shows.
        std::vector<std::uint16_t> work(static_cast<std::size_t>(5 * size.width));
        const auto resize = [&](int bytes) {
            return kinetta_Resize_A(reinterpret_cast<std::uint8_t*>(work.data()), bytes, plane.data, 200, 150, 200,
                                    out.data, size.width, size.height, size.width);
        };
        ASSERT_EQ(resize(10 * size.width), 0);
        EXPECT_LE(cv::norm(out, expected, cv::NORM_INF), 2) << size;
        EXPECT_EQ(resize(10 * size.width - 1), kImageRefused);
    }
}

// Corner on corner: a ramp keeps its ends and stays a ramp.
TEST(Resize, PixelsOfThreeBytesKeepTheirCorners) {
    cv::Mat ramp(5, 101, CV_8UC3);
    // Column x has the colour (2x, 200 - 2x, x), so a resized pixel tells from which column it was
    // taken.
    for (int x = 0; x < ramp.cols; ++x) ramp.col(x) = cv::Scalar(2 * x, 200 - 2 * x, x);
    for (const int width : {320, 40, 1}) {
        cv::Mat out(7, width, CV_8UC3);
        // Eleven 16-bit numbers for each target column, 22 bytes, passed as the size of the work
        // memory.
        std::vector<std::uint16_t> work(static_cast<std::size_t>(11 * width));
        ASSERT_EQ(kinetta_Resize_D(reinterpret_cast<std::uint8_t*>(work.data()), 22 * width, ramp.data, 101, 5, 303,
                                   out.data, width, 7, 3 * width),
                  0);
        for (int x = 0; x < width; ++x) {
            // First and last columns fall on each other: at a width of 320, x = 319 is taken from
            // column 100. A single column comes from column 0, and dividing by width - 1 = 0 is
            // avoided.
            const double at = width > 1 ? 100.0 * x / (width - 1) : 0;
            const cv::Vec3b pixel = out.at<cv::Vec3b>(6, x);
            EXPECT_NEAR(pixel[0], 2 * at, 1.1);
            EXPECT_NEAR(pixel[1], 200 - 2 * at, 1.1);
            EXPECT_NEAR(pixel[2], at, 1.1);
        }
    }
    // The steps fall a little short of columns 2 and 4. The second pixel is 100 + 100 * 254 / 256
    // = 199.2, stored as 199, and the third 100 - 100 * 253 / 256 = 1.2, stored as 1.
    const std::uint8_t five[] = {0, 0, 0, 100, 0, 0, 200, 0, 0, 100, 0, 0, 0, 0, 0}; // weights 0, 254/256, 253/256
    std::uint8_t three[9], two_rows[30];
    std::copy_n(five, 15, two_rows);
    // Both rows are alike, so blending between them changes nothing and the result shows the
    // column weights alone.
    std::copy_n(five, 15, two_rows + 15);
    std::uint16_t work[33];
    ASSERT_EQ(kinetta_Resize_D(reinterpret_cast<std::uint8_t*>(work), 66, two_rows, 5, 2, 15, three, 3, 1, 9), 0);
    EXPECT_EQ((std::array{three[0], three[3], three[6]}), (std::array<std::uint8_t, 3>{0, 199, 1}));
}

TEST(Resize, CameraPicturesKeepTheirColours) {
    const SemiPlanar source = camera_picture(400, 300, kPixelsNv21);
    cv::Mat expected;
    for (const cv::Size size : {cv::Size(320, 320), cv::Size(100, 80), cv::Size(100, 81)}) {
        // A chroma row serves two luma rows, so for 81 rows the planes are made with 82, and the
        // next line sets the height to the odd number.
        SemiPlanar out(size.width, size.height + size.height % 2);
        out.image.height = size.height;
        // Nine 16-bit numbers for each target column, 18 bytes.
        std::vector<std::uint16_t> work(static_cast<std::size_t>(9 * size.width));
        auto* bytes = reinterpret_cast<std::uint8_t*>(work.data());
        ASSERT_EQ(kinetta_Resize_E(bytes, 18 * size.width, &source.image, &out.image), 0);
        cv::resize(source.bgr(), expected, size);
        const cv::Mat result = out.bgr().rowRange(0, size.height);
        // The mean error over all pixels and colours, since single pixels at edges of chroma may
        // differ by more.
        EXPECT_LE(cv::norm(result, expected, cv::NORM_L1) / static_cast<double>(expected.total() * 3), 2) << size;
        EXPECT_EQ(kinetta_Resize_B(bytes, 18 * size.width - 1, &source.image, &out.image), kImageRefused);
    }
    // An odd width is refused, although the work memory is large enough for it.
    SemiPlanar odd(321, 320);
    std::vector<std::uint16_t> work(9 * 321);
    EXPECT_EQ(kinetta_Resize_B(reinterpret_cast<std::uint8_t*>(work.data()), 18 * 321, &source.image, &odd.image),
              kImageRefused);
}

TEST(Reduce, MeansOfWhatEachPixelCovers) {
    // Ranges begin one sample late: columns 1 and 2, then column 3 alone.
    const cv::Mat plane = noise(4, 4, CV_8UC3);
    cv::Mat out(2, 2, CV_8UC3);
    const OvlxImage source = describe(plane, kPixelsBgr);
    const OvlxImage target = describe(out, kPixelsBgr);
    ASSERT_EQ(kinetta_Resize_C(&source, &target), 0);
    // The last target pixel has just one source pixel left, the one in column 3 and row 3, and so
    // equals it.
    EXPECT_EQ(out.at<cv::Vec3b>(1, 1), plane.at<cv::Vec3b>(3, 3));
    // The first target pixel is the mean of the four pixels in columns and rows 1 and 2, with the
    // fraction dropped: 25.75 becomes 25.
    const cv::Scalar mean = cv::mean(plane(cv::Rect(1, 1, 2, 2)));
    for (int c = 0; c < 3; ++c) EXPECT_EQ(out.at<cv::Vec3b>(0, 0)[c], static_cast<int>(mean[c]));

    const cv::Mat large = picture(900, 700, CV_8UC3);
    // One side may keep its size, as with 900 by 350, and so may both.
    for (const cv::Size size : {cv::Size(320, 320), cv::Size(90, 70), cv::Size(900, 350), cv::Size(900, 700)}) {
        cv::Mat expected, small(size, CV_8UC3);
        cv::resize(large, expected, size, 0, 0, cv::INTER_AREA);
        const OvlxImage from = describe(large, kPixelsBgr);
        const OvlxImage to = describe(small, kPixelsBgr);
        ASSERT_EQ(kinetta_Resize_C(&from, &to), 0);
        // OpenCV averages the exact areas, without the late start of the ranges here, so only the
        // mean error is held to a limit.
        EXPECT_LE(cv::norm(small, expected, cv::NORM_L1) / static_cast<double>(small.total() * 3), 5) << size;
        // At the same size the picture is copied unchanged; at the others the sizes already
        // differ.
        EXPECT_EQ(same(small, large), size == large.size());
        // The other way round would be enlarging, which is refused, save for equal sizes, where it
        // is a copy again.
        EXPECT_EQ(kinetta_Resize_C(&to, &from), size == large.size() ? 0 : kImageRefused);
    }
}

TEST(Reduce, CameraPicturesKeepTheirColours) {
    const SemiPlanar source = camera_picture(640, 480, kPixelsNv21);
    for (const cv::Size size : {cv::Size(320, 320), cv::Size(60, 40), cv::Size(638, 478)}) {
        SemiPlanar out(size.width, size.height);
        ASSERT_EQ(kinetta_ResizeYuv802(&source.image, &out.image), 0);
        cv::Mat expected;
        cv::resize(source.bgr(), expected, size, 0, 0, cv::INTER_AREA);
        EXPECT_LE(cv::norm(out.bgr(), expected, cv::NORM_L1) / static_cast<double>(expected.total() * 3), 5) << size;
        // Makes the next allocation fail. The function needs memory of its own, and running out
        // has to come back as a code.
        platform::memory_fault().arm(1);
        EXPECT_EQ(kinetta_ResizeYuv802(&source.image, &out.image), KEL_NYXE_ERR_NO_MEMORY);
    }
    // Half as wide but just as high: this function refuses a side that is not reduced, while
    // kinetta_Resize_C() above accepts it.
    SemiPlanar same_height(320, 480);
    EXPECT_EQ(kinetta_ResizeYuv802(&source.image, &same_height.image), kImageRefused);
}
