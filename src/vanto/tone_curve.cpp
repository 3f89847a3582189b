#include "vanto/tone_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "base/mat.h"

namespace nyxe::vanto {

namespace {

constexpr int kTop = 1023;

using Curve = std::array<int, kTop + 1>;

// A power would make the deepest shadows, which are noise, steep without end. They get a cubic that starts with this
// slope and joins the power smoothly.
constexpr double kSteepest = 32;

double brighten(double x, double strength) {
    const double power = 1 / strength;
    const double joint = 2 * std::pow(kSteepest, 1 / (power - 1));
    if (x > joint || x <= 0) return std::pow(x, power);
    const double way = x / joint, rest = 1 - way;
    const double level = std::pow(joint, power);
    const double slope = power * std::pow(joint, power - 1);
    return ((2 - way + rest) * level - joint * slope * rest) * way * way + kSteepest * joint * way * rest * rest;
}

// The way back, but for a straight start.
double darken(double x, double strength) {
    const double joint = 2 * std::pow(kSteepest, 1 / (strength - 1));
    const double level = std::pow(joint, strength);
    return x > level ? std::pow(x, 1 / strength) : x * joint / level;
}

int gamma(int value, int percent) {
    double k = 0.01 * percent;
    if (k < 0) k = 1 / (1 - k) - 1;
    const double strength = std::clamp(1 + k, 0.5, 2.0);
    if (std::abs(strength - 1) <= 1e-5) return value;
    const double x = static_cast<double>(value) / kTop;
    return static_cast<int>(kTop * (strength > 1 ? brighten(x, strength) : darken(x, strength)) + 0.5);
}

// Bends the lights toward white, or away from it.
int highlight(int value, int percent) {
    constexpr double kStraight = 0.018; // below white
    const double change = 0.014 * percent;
    const double power = change >= 0 ? 1 + change : 1 / (1 - change);
    const double below = static_cast<double>(kTop - value) / (kTop + 1);
    const double bent = below > kStraight ? std::pow(below, power) : below * std::pow(kStraight, power) / kStraight;
    return kTop - std::min(kTop, static_cast<int>(kTop * bent + 0.5));
}

// Lowers the values around a quarter and raises those around three.
int contrast(int value, int percent) {
    const double strength = 0.005 * percent;
    const int bend = static_cast<int>(strength * (256 - std::abs(value - (value < 512 ? 256 : 768))));
    return std::clamp(value < 512 ? value - bend : value + bend, 0, kTop);
}

// From the black point to the white one. A lowered white point takes over above the knee only.
class Range {
public:
    Range(const cv::Mat& picture, const BurstTone& tone) {
        double least = 0, most = 0;
        cv::minMaxLoc(picture, &least, &most);
        black_ = static_cast<int>(std::min(least, 0.0) * 0.8) + 4 * tone.blackOffset;
        white_ = std::max(static_cast<int>(most), 4095);
        cut_white_ = white_ - std::clamp(tone.whiteCut, 0, 100) * white_ / 100;
        knee_ = std::min(white_ / 2, cut_white_ - 2048);
    }

    int operator()(int value) const {
        const int above = kTop * (value - black_);
        const int whole = above / std::max(white_ - black_, 1);
        if (value < knee_) return std::clamp(whole, 0, kTop);
        const int cut = above / std::max(cut_white_ - black_, 1);
        const std::int64_t mixed = std::int64_t{cut} * (value - knee_) + std::int64_t{whole} * (cut_white_ - value);
        return static_cast<int>(std::clamp<std::int64_t>(mixed / (cut_white_ - knee_), 0, kTop));
    }

private:
    int black_, white_, cut_white_, knee_;
};

} // namespace

void ApplyBurstToneCurve(cv::Mat& picture, const BurstTone& tone) {
    const Range range(picture, tone);
    Curve curve;
    for (int i = 0; i <= kTop; ++i)
        curve[static_cast<std::size_t>(i)] =
            contrast(highlight(gamma(i, tone.gammaStrength), tone.highlightStrength), tone.contrastStrength);
    fill<std::int16_t>(
        picture, [&](int x, int y) { return curve[static_cast<std::size_t>(range(picture.at<std::int16_t>(y, x)))]; });
}

} // namespace nyxe::vanto
