// Image operations on the GPU against OpenCV's, on sizes that no vector length divides.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "plexo/image_ops.h"

namespace {

using namespace nyxe::ocl;
using namespace nyxe::plexo;

// Runs each GPU image operation on seeded noise and compares the result with OpenCV's for the same
// input. A test uploads a matrix, creates an output shaped like OpenCV's answer, launches the
// operation and takes the largest difference. Integer results must match exactly, except for area
// resizing, and interpolated floats get a small tolerance. The environment's status is checked
// once more after each test.
Elem element_of(const cv::Mat& mat) {
    switch (mat.depth()) {
    case CV_8U: return Elem::kU8;
    case CV_16S: return Elem::kI16;
    default: return Elem::kF32;
    }
}

class ImageOps : public testing::Test {
protected:
    void SetUp() override {
        env = OclEnv::OclEnvCreate();
        ASSERT_NE(env, nullptr);
    }
    void TearDown() override { EXPECT_EQ(env->status(), CL_SUCCESS); }

    // GPU images count single elements in a row, so a two-channel matrix of 51 columns becomes 102
    // wide.
    OclMem like(const cv::Mat& mat) {
        return OclMem::OclMemCreate(*env, mat.rows, mat.cols * mat.channels(), element_of(mat));
    }
    OclMem upload(const cv::Mat& mat) {
        const OclMem memory = like(mat);
        memory.OclMemWrite(*env, mat.data, mat.step);
        return memory;
    }
    double difference(const OclMem& found, const cv::Mat& expected) {
        cv::Mat mat(expected.size(), expected.type());
        found.OclMemRead(*env, mat.data, mat.step);
        // The maximum norm lets a single wrong element fail the test, where a mean would hide it.
        return cv::norm(mat, expected, cv::NORM_INF);
    }

    std::unique_ptr<OclEnv> env;
};

cv::Mat noise(int rows, int cols, int type, double low, double high) {
    cv::Mat mat(rows, cols, type);
    // A fresh generator with a fixed seed makes the same noise for the same arguments.
    cv::RNG(7).fill(mat, cv::RNG::UNIFORM, low, high);
    return mat;
}

TEST_F(ImageOps, CopyImages) {
    for (const int type : {CV_8UC1, CV_32FC1}) {
        const cv::Mat image = noise(37, 61, type, 0, 255);
        const OclMem copy = like(image);
        OclCopyDataBuffer2buffer(*env, upload(image), copy);
        EXPECT_EQ(difference(copy, image), 0) << type;
    }
}

TEST_F(ImageOps, AgreeOnGrayImages) {
    const cv::Mat gray = noise(131, 203, CV_8UC1, 0, 256);
    const OclMem source = upload(gray);

    cv::Mat dx, dy;
    cv::spatialGradient(gray, dx, dy);
    const OclMem found_x = like(dx), found_y = like(dy);
    OclSpatialGradient(*env, source, found_x, found_y);
    EXPECT_EQ(difference(found_x, dx), 0);
    EXPECT_EQ(difference(found_y, dy), 0);

    cv::Mat framed;
    cv::copyMakeBorder(gray, framed, 8, 8, 8, 8, cv::BORDER_REPLICATE);
    // The frame adds 8 on each side, so 203 x 131 becomes 219 x 147.
    const OclMem found_frame = like(framed);
    OclCopyMakerBorder(*env, source, found_frame, 8);
    EXPECT_EQ(difference(found_frame, framed), 0);

    // The sizes cover a ratio just above 2, a height that stays as it is, and a shrink by a single
    // row and column, where most source pixels are shared between two targets.
    for (const cv::Size size : {cv::Size(101, 65), cv::Size(61, 131), cv::Size(202, 130)}) {
        cv::Mat small;
        cv::resize(gray, small, size, 0, 0, cv::INTER_AREA);
        const OclMem found = like(small);
        OclMem offsets, indices, shares;
        // The tables depend on both sizes, so they are built anew for each target before the
        // resize that reads them.
        OclAreaResizeTables(*env, source, found, offsets, indices, shares);
        OclResizeAREA(*env, source, found, {offsets, indices, shares});
        EXPECT_LE(difference(found, small), 1) << size; // halves may round either way
    }
}

TEST_F(ImageOps, AgreeOnVectorFields) {
    const cv::Mat field = noise(37, 51, CV_32FC2, -20, 20);
    const OclMem source = upload(field);

    cv::Mat large;
    // 103 is not twice 51, so the two axes have different ratios here.
    cv::resize(field, large, {103, 74}, 0, 0, cv::INTER_LINEAR);
    const OclMem found = like(large);
    // The last argument multiplies the vectors themselves: a flow field that doubles in size must
    // also double its displacements.
    OclResizeRescale_32fc2(*env, source, found, {large.cols, large.rows}, 2);
    EXPECT_LT(difference(found, large * 2), 1e-3);

    cv::Mat points(17, 25, CV_32FC2);
    // Takes each fourth vector of the enlarged field, starting at 3. The last ones are at 4 * 24 +
    // 3 = 99 and 4 * 16 + 3 = 67, still inside 103 x 74.
    for (int y = 0; y < points.rows; ++y)
        for (int x = 0; x < points.cols; ++x) points.at<cv::Vec2f>(y, x) = large.at<cv::Vec2f>(4 * y + 3, 4 * x + 3);
    const OclMem found_points = like(points);
    OclResizeRescale_32fc2(*env, source, found_points, {large.cols, large.rows, {3, 4}}, 1);
    EXPECT_LT(difference(found_points, points), 1e-3);

    cv::Mat smooth;
    cv::resize(field, smooth, {}, 2, 2, cv::INTER_LINEAR);
    cv::blur(smooth, smooth, {5, 5}, {-1, -1}, cv::BORDER_REPLICATE);
    for (const int odd : {0, 1}) {
        // OpenCV blurs the full doubled field and the crop follows, so with an odd size the last
        // row and column must still take account of the neighbours that were cut off.
        const cv::Mat expected = 2 * smooth(cv::Rect(0, 0, smooth.cols - odd, smooth.rows - odd));
        const OclMem found_smooth = like(expected);
        OclBoxC2(*env, found_smooth, source, 2);
        EXPECT_LT(difference(found_smooth, expected), 1e-4);
    }

    // Comes last because it overwrites the field that the operations above read.
    OclSetZero(*env, source);
    EXPECT_EQ(difference(source, cv::Mat::zeros(field.size(), field.type())), 0);
}

} // namespace
