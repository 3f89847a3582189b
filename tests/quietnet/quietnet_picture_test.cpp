#include "quietnet/quietnet.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "base/mat.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

using namespace nyxe;

namespace {

constexpr int kWidth = 1024, kHeight = 768;

// One frame as the pipeline hands it to the denoiser: black subtracted, white balance applied, 14 bits.
class WorkingFrame {
public:
    WorkingFrame(float sensor_gain, int bayer)
        : capture_(simulate(sim::street_scene(kWidth, kHeight).dimmed(0.125f), settings(sensor_gain, bayer))),
          truth_(capture_.truth(0)) {
        const _tag_RAWImage frame = capture_.records()[0];
        const auto gains = bayer_spread(frame.awb_gain, bayer);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const auto position = static_cast<std::size_t>(y % 2 * 2 + x % 2);
                const float light = std::max(0.0f, static_cast<float>(frame.view().at(x, y)) -
                                                       static_cast<float>(frame.black_level[0]));
                noisy_.push_back(static_cast<std::uint16_t>(std::min(light * gains[position], 16383.0f)));
            }
        }
    }

    static sim::CaptureSettings settings(float sensor_gain, int bayer) {
        sim::CaptureSettings result = sim::burst(1);
        result.sensor_gain = sensor_gain;
        result.bayer = bayer;
        result.falloff = 0;
        return result;
    }

    void denoise() {
        constexpr std::uint32_t kPhases[4] = {1, 2, 3, 0};
        QuietnetParam param;
        param.iWidth = kWidth;
        param.iHeight = kHeight;
        param.iModelindex = 11;
        param.iUse_hta = 2;
        param.iAdd_noise = 1;
        param.iBayerPhase = kPhases[capture_.bayer];
        clean_ = noisy_;
        QuietnetContext* context = nullptr;
        ASSERT_EQ(Quietnet_Init(context, param), KEL_NYXE_OK);
        ASSERT_EQ(Quietnet_Prepare(nullptr, context, param), KEL_NYXE_OK);
        ASSERT_EQ(Quietnet_Process(context, param, clean_.data(), nullptr, nullptr), KEL_NYXE_OK);
        Quietnet_Uninit(context, param);
    }

    sim::PictureScore score() const {
        const auto view = [](const std::vector<std::uint16_t>& samples) {
            return sim::Picture{{samples.data(), kWidth, kHeight}, 0};
        };
        return sim::score(view(clean_), view(noisy_), truth_);
    }

private:
    sim::SimulatedCapture capture_;
    cv::Mat truth_;
    std::vector<std::uint16_t> noisy_;
    std::vector<std::uint16_t> clean_;
};

} // namespace

TEST(DenoisedPicture, GainsWithItsDetailKept) {
    struct Case {
        float sensor_gain;
        int bayer;
        double gain, detail;
    };
    constexpr Case kCases[] = {{16, ZBP_RGGB, 10, 0.65}, {16, ZBP_GRBG, 10, 0.65}, {16, ZBP_GBRG, 10, 0.65},
                               {16, ZBP_BGGR, 10, 0.65}, {4, ZBP_RGGB, 8, 0.8},    {1, ZBP_RGGB, 0, 0.9}};
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::Message() << "sensor gain " << test.sensor_gain << ", Bayer order " << test.bayer);
        WorkingFrame frame(test.sensor_gain, test.bayer);
        frame.denoise();
        const sim::PictureScore score = frame.score();
        std::printf("gain %.1f: %.2f dB, dark %.2f dB, worse %.2f %%, detail %.2f\n", test.sensor_gain, score.gain,
                    score.dark_gain, 100 * score.worse, score.detail);
        EXPECT_GE(score.gain, test.gain);
        EXPECT_GE(score.detail, test.detail);
        EXPECT_LT(score.worse, 0.02);
    }
}
