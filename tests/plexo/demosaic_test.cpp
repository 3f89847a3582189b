// Both demosaic methods of the GPU merge: PPG against a plain form of it, AHD on stripes that only the right direction
// can interpolate.
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/bayer.h"
#include "plexo/demosaic.h"
#include "plexo/plexo.h"

namespace {

using namespace nyxe;
using namespace nyxe::plexo;

// Feeds synthetic mosaics through the GPU's demosaic kernels and checks the images read back on
// the CPU. The PPG test computes the same picture with plain_ppg() and yuv_of() and demands equal
// integers, while the AHD test needs no second implementation, because its gray stripes are their
// own answer. The fixture creates the environment, the tuning and a green work image before each
// test, and both tests hand that image to the code under test. Each test runs once for each of the
// four Bayer orders.
constexpr int kWidth = 134; // no multiple of 4 or 8
constexpr int kHeight = 70;

// Blue, green, red.
using Planes = std::array<std::vector<std::int16_t>, 3>;

struct Mosaic {
    int bayer = ZBP_RGGB;
    std::vector<std::int16_t> samples = std::vector<std::int16_t>(kWidth * kHeight);

    // Gives an index into Planes from the parity of x and y alone, so it also holds for a
    // neighbour such as x + 1.
    int colour(int x, int y) const {
        constexpr int kColours[4] = {2, 1, 1, 0}; // R, Gr, Gb, B
        return kColours[bayer_channels(bayer)[(y & 1) * 2 + (x & 1)]];
    }
};

class Demosaic : public testing::TestWithParam<int> {
protected:
    void SetUp() override {
        env = OclEnv::OclEnvCreate();
        ASSERT_NE(env, nullptr);
        plexo_param param;
        // The Bayer order is added to the format's base value, so the tuning is set for the same
        // order as the mosaic that the test builds.
        param.inputImages[0].pixelFormat = KEL_NYXE_RAW14 + GetParam();
        param.inputImages[0].width = kWidth;
        param.inputImages[0].height = kHeight;
        ASSERT_TRUE(plexo_set_tuning(tuning, param));
        green = image(kWidth);
    }
    void TearDown() override { EXPECT_EQ(env->status(), CL_SUCCESS); }

    // Columns count 16-bit elements, not pixels: an interleaved YUV image therefore asks for 3 *
    // kWidth.
    OclMem image(int cols) { return OclMem::OclMemCreate(*env, kHeight, cols, Elem::kI16); }
    OclMem upload(const Mosaic& mosaic) {
        const OclMem input = image(kWidth);
        input.OclMemWrite(*env, mosaic.samples.data(), kWidth * sizeof(std::int16_t));
        return input;
    }
    std::vector<std::int16_t> read(const OclMem& from) {
        std::vector<std::int16_t> samples(static_cast<std::size_t>(from.cols) * from.rows);
        from.OclMemRead(*env, samples.data(), from.cols * sizeof(std::int16_t));
        return samples;
    }

    std::unique_ptr<OclEnv> env;
    plexo_tuning tuning;
    OclMem green;
};

// The published algorithm, one sample at a time; the outermost samples stay 0.
Planes plain_ppg(const Mosaic& mosaic) {
    Planes planes;
    for (auto& plane : planes) plane.assign(kWidth * kHeight, 0);
    const std::int16_t* raw = mosaic.samples.data();
    const auto each = [&](int edge, auto&& body) {
        for (int y = edge; y < kHeight - edge; ++y)
            for (int x = edge; x < kWidth - edge; ++x) body(y * kWidth + x, mosaic.colour(x, y));
    };
    each(0, [&](int i, int colour) { planes[colour][i] = raw[i]; });
    std::vector<std::int16_t>& green = planes[1];
    // The margin is 3 because the roughness reads raw samples up to three steps away on either
    // side.
    each(3, [&](int i, int colour) {
        if (colour == 1) return;
        int guess[2], rough[2];
        for (int k = 0; k < 2; ++k) {
            const int d = k == 0 ? 1 : kWidth;
            // The mean of the two green neighbours, corrected by how far this sample stands above
            // its own colour two steps away. On a flat area with green 200 and red 100 it gives
            // (200 + 100 + 200 - 100) >> 1 = 200. The clamp then keeps it between the two
            // neighbours.
            guess[k] = (raw[i - d] + raw[i] + raw[i + d] - ((raw[i - 2 * d] + raw[i + 2 * d]) >> 1)) >> 1;
            guess[k] = std::clamp<int>(guess[k], std::min(raw[i - d], raw[i + d]), std::max(raw[i - d], raw[i + d]));
            rough[k] = 3 * (std::abs(raw[i - 2 * d] - raw[i]) + std::abs(raw[i + 2 * d] - raw[i]) +
                            std::abs(raw[i - d] - raw[i + d])) +
                       2 * (std::abs(raw[i + 3 * d] - raw[i + d]) + std::abs(raw[i - 3 * d] - raw[i - d]));
        }
        // k = 0 is the horizontal direction, and it wins a tie.
        green[i] = static_cast<std::int16_t>(guess[rough[0] <= rough[1] ? 0 : 1]);
    });
    // Returns twice the estimate, so that the halving happens once, at the end. With the colour
    // flat at 100 and green at 200 it is 100 + 100 + 400 - 200 - 200 = 200, which the caller
    // halves to 100.
    const auto difference = [&](const std::vector<std::int16_t>& plane, int i, int d) {
        return plane[i - d] + plane[i + d] + 2 * green[i] - green[i - d] - green[i + d];
    };
    // Green has to be complete before this pass, and the margin grows to 4 because the diagonal
    // neighbours need their interpolated green. Writing into the planes in place is harmless: the
    // neighbours read from them are sites where that colour was measured.
    each(4, [&](int i, int colour) {
        if (colour == 1) {
            // A green site has one of the other colours to its left and right and the remaining
            // one above and below. Blue is 0 and red is 2, so 2 - beside names the remaining one.
            const int beside = mosaic.colour(i % kWidth + 1, i / kWidth);
            planes[beside][i] = static_cast<std::int16_t>(difference(planes[beside], i, 1) >> 1);
            planes[2 - beside][i] = static_cast<std::int16_t>(difference(planes[2 - beside], i, kWidth) >> 1);
            return;
        }
        const std::vector<std::int16_t>& other = planes[2 - colour];
        int guess[2], rough[2];
        for (int k = 0; k < 2; ++k) {
            const int d = k == 0 ? kWidth + 1 : kWidth - 1;
            guess[k] = difference(other, i, d);
            rough[k] = std::abs(other[i - d] - other[i + d]) + std::abs(green[i - d] - green[i]) +
                       std::abs(green[i + d] - green[i]);
        }
        // The guesses are still doubled. Equal roughness averages both, hence the shift by 2, and
        // otherwise the smoother diagonal is halved.
        const int both = rough[0] == rough[1] ? (guess[0] + guess[1]) >> 2 : guess[rough[0] < rough[1] ? 0 : 1] >> 1;
        planes[2 - colour][i] = static_cast<std::int16_t>(both);
    });
    return planes;
}

// Y, U and V of one pixel, with BT.601 weights.
std::array<int, 3> yuv_of(const Planes& planes, int i) {
    int colour[3];
    for (int k = 0; k < 3; ++k) colour[k] = std::clamp<int>(planes[k][i], -16383, 16383);
    const auto [blue, green, red] = colour;
    // The weights are in units of 1/16384, and 8192 rounds to the nearest integer. Gray 1000 gives
    // Y = (16382000 + 8192) >> 14 = 1000 and U = V = (1000 + 8192) >> 14 = 0.
    return {(4898 * red + 9617 * green + 1867 * blue + 8192) >> 14,
            (-2763 * red - 5428 * green + 8192 * blue + 8192) >> 14,
            (8192 * red - 6859 * green - 1332 * blue + 8192) >> 14};
}

TEST_P(Demosaic, PpgIsThePublishedOne) {
    Mosaic mosaic = {.bayer = GetParam()};
    std::uint32_t random = 1;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        // The seed is fixed, so each run sees the same picture. The top ten bits give 0 to 1023,
        // which makes the noise -700 to 323.
        random = random * 1664525 + 1013904223;
        // Slopes and edges under noise, partly below 0.
        mosaic.samples[i] = static_cast<std::int16_t>(i % kWidth * 20 + (i / kWidth % 24 < 12 ? 3000 : 0) +
                                                      static_cast<int>(random >> 22) - 700);
    }
    const OclMem yuv = image(3 * kWidth);
    OclDemosaicPPG(*env, tuning, upload(mosaic), green, yuv);
    const std::vector<std::int16_t> found = read(yuv);
    ASSERT_EQ(found.size(), 3u * kWidth * kHeight);
    const Planes planes = plain_ppg(mosaic);
    // plain_ppg() fills all three planes only from 4 samples inwards, so the comparison has to
    // stay inside that.
    constexpr int kEdge = 5;
    for (int y = kEdge; y < kHeight - kEdge; ++y)
        for (int x = kEdge; x < kWidth - kEdge; ++x) {
            const int i = y * kWidth + x;
            const std::array<int, 3> expected = yuv_of(planes, i);
            for (int k = 0; k < 3; ++k)
                ASSERT_EQ(found[3 * i + k], expected[k]) << "YUV"[k] << " at " << x << ", " << y;
        }
}

TEST_P(Demosaic, AhdFollowsStripes) {
    // Gray stripes, upright on the left and level on the right.
    Mosaic mosaic = {.bayer = GetParam()};
    // Stripes are two samples wide: coordinates 0 and 1 are dark, 2 and 3 bright. As the scene is
    // gray, each mosaic sample is also the right value for the other two colours at its place.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            mosaic.samples[y * kWidth + x] = ((x < kWidth / 2 ? x : y) / 2) % 2 == 0 ? 2000 : 9000;

    for (const AhdOptions options : {AhdOptions{}, AhdOptions{.yuv = true}, AhdOptions{.median = true}}) {
        const AhdImages images(*env, green);
        OclDemosaicAHD(*env, tuning, upload(mosaic), images, options);
        const Planes found = {read(images.planes[0].blue), read(images.planes[0].green), read(images.planes[0].red)};
        ASSERT_EQ(found[2].size(), static_cast<std::size_t>(kWidth * kHeight));
        constexpr int kEdge = 8;
        int wrong = 0;
        for (int y = kEdge; y < kHeight - kEdge; ++y)
            for (int x = kEdge; x < kWidth - kEdge; ++x) {
                // Around the column where upright stripes meet level ones neither direction is
                // right, so it is left out.
                if (std::abs(x - kWidth / 2) < kEdge) continue;
                for (const auto& plane : found)
                    wrong += std::abs(plane[y * kWidth + x] - mosaic.samples[y * kWidth + x]) > 100;
            }
        EXPECT_EQ(wrong, 0) << "yuv " << options.yuv << ", median " << options.median;
    }
}

INSTANTIATE_TEST_SUITE_P(BayerOrders, Demosaic, testing::Values(ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR));

} // namespace
