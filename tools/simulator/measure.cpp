#include "simulator/measure.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/parallel.h"
#include "simulator/sensor.h"

namespace nyxe::sim {
namespace {

constexpr int kBlock = 16;
constexpr int kReach = 2; // detail is what differs from the mean of 5 x 5 samples of the same colour

// Below this share of white a block counts as black: a sample or two of the 10-bit frame.
constexpr float kBlack = 0.0015f;
constexpr float kWhite = 0.9f;
// Texture: its fine detail is at least this share of the block's light.
constexpr double kTexture = 0.04;

struct Block {
    double light = 0;
    double gain = 0;
    double detail = 0;  // product of the picture's detail and the truth's, in the truth's units and per light squared
    double texture = 0; // the truth's detail squared, likewise; 0 for smooth blocks
};

// A block of one Bayer plane with room around it for the means.
class Samples {
public:
    static constexpr int kSide = kBlock + 2 * kReach;

    template <class Read> void load(Read&& read) {
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kSide; ++x) values_[y][x] = read(x - kReach, y - kReach);
    }
    double brightest() const { return *std::max_element(&values_[0][0], &values_[0][0] + kSide * kSide); }
    double at(int x, int y) const { return values_[y + kReach][x + kReach]; }
    double detail(int x, int y) const {
        double sum = 0;
        for (int j = 0; j <= 2 * kReach; ++j)
            for (int i = 0; i <= 2 * kReach; ++i) sum += values_[y + j][x + i];
        return at(x, y) - sum / ((2 * kReach + 1) * (2 * kReach + 1));
    }

private:
    double values_[kSide][kSide];
};

template <class Body> void each_sample(Body&& body) {
    for (int y = 0; y < kBlock; ++y)
        for (int x = 0; x < kBlock; ++x) body(x, y);
}

// The gain that brings the truth closest to the picture, and the signal over what is left, in dB.
double fit(const Samples& picture, const Samples& truth, double& gain) {
    double cross = 0, power = 0, rest = 0;
    each_sample([&](int x, int y) {
        cross += picture.at(x, y) * truth.at(x, y);
        power += truth.at(x, y) * truth.at(x, y);
    });
    gain = cross / power;
    each_sample([&](int x, int y) {
        const double left = picture.at(x, y) - gain * truth.at(x, y);
        rest += left * left;
    });
    // A perfect picture is still rounded, and an empty one has no signal: both stay finite.
    constexpr double kRounding = 1, kNoSignal = 1e-3;
    return 10 * std::log10((gain * gain * power + kNoSignal) / (rest + kRounding));
}

// Judges the block of one Bayer plane whose first sample is (x0, y0). `light` stays 0 when it clips or is black.
Block judge(const Picture& picture, const Picture& single, const cv::Mat& truth, int x0, int y0) {
    Block block;
    Samples real, out, one;
    real.load([&](int x, int y) { return truth.at<float>(y0 + 2 * y, x0 + 2 * x); });
    double light = 0;
    each_sample([&](int x, int y) { light += real.at(x, y) / (kBlock * kBlock); });
    const float balance = std::max(picture.balance[position(x0, y0)], 1.0f);
    if (light < kBlack || real.brightest() * balance > kWhite) return block;

    out.load([&](int x, int y) { return picture.at(x0 + 2 * x, y0 + 2 * y); });
    one.load([&](int x, int y) { return single.at(x0 + 2 * x, y0 + 2 * y); });
    double gain = 0, single_gain = 0;
    block.light = light;
    block.gain = fit(out, real, gain) - fit(one, real, single_gain);
    each_sample([&](int x, int y) {
        const double detail = real.detail(x, y) / light;
        block.texture += detail * detail;
        if (gain > 0) block.detail += detail * out.detail(x, y) / (gain * light);
    });
    if (block.texture < kTexture * kTexture * kBlock * kBlock) block.texture = block.detail = 0;
    return block;
}

PictureScore sum_up(std::vector<Block>& blocks) {
    PictureScore result;
    result.blocks = static_cast<int>(blocks.size());
    std::sort(blocks.begin(), blocks.end(), [](const Block& a, const Block& b) { return a.light < b.light; });
    const std::size_t third = (blocks.size() + 2) / 3;
    double detail = 0, texture = 0;
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const Block& block = blocks[i];
        result.gain += block.gain / static_cast<double>(blocks.size());
        if (i < third) result.dark_gain += block.gain / static_cast<double>(third);
        if (block.gain < -3) result.worse += 1 / static_cast<double>(blocks.size());
        detail += block.detail;
        texture += block.texture;
    }
    result.detail = texture > 0 ? detail / texture : 0;
    return result;
}

// The first even coordinate that leaves room for the means.
int first_even(int start) { return (std::max(start, 2 * kReach) + 1) & ~1; }

} // namespace

PictureScore score(const Picture& picture, const Picture& single, const cv::Mat& truth, const __tag_rect* area) {
    constexpr int kStep = 2 * kBlock; // a block of all four planes
    const __tag_rect rect = area ? *area : __tag_rect{0, 0, truth.cols, truth.rows};
    const int left = first_even(rect.left), top = first_even(rect.top);
    const int columns = std::max(0, (std::min(rect.right, truth.cols - 2 * kReach) - left) / kStep);
    const int rows = std::max(0, (std::min(rect.bottom, truth.rows - 2 * kReach) - top) / kStep);

    std::vector<Block> blocks(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows) * 4);
    parallel_each(rows, [&](int row) {
        for (int index = 0; index < columns * 4; ++index)
            blocks[static_cast<std::size_t>(row * columns * 4 + index)] =
                judge(picture, single, truth, left + index / 4 * kStep + index % 2, top + row * kStep + index / 2 % 2);
    });
    std::erase_if(blocks, [](const Block& block) { return block.light <= 0; });
    return sum_up(blocks);
}

} // namespace nyxe::sim
