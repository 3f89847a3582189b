// What the pipeline gives to the denoiser, and what it should make of it: merged frames of simulated captures of
// pictures, each beside its truth.
//     training_pairs PICTURES OUT COUNT [FIRST [LOWEST HIGHEST]]
// The last two are sensor gains. Capture N of FIRST..FIRST + COUNT - 1 becomes OUT/N-noisy.png and OUT/N-truth.png:
// Bayer frames of 16 bits, RGGB, white-balanced, white at 65535.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include <opencv2/imgcodecs.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "night_shot/shot.h"
#include "quietnet/quietnet.h"
#include "simulator/capture.h"

namespace {

constexpr float kWhite = 65535;
// Set by the denoiser wrapper below and read back by make_pair, since the frame passes through the
// pipeline and doesn't come back as a result. One capture at a time can use it.
cv::Mat g_merged; // what the denoiser got last

} // namespace

// The linker puts this in the place of Quietnet_Process. The frame stays as it is: the next stages don't matter.
extern "C" int
__wrap__ZN4nyxe16Quietnet_ProcessEPNS_15QuietnetContextERKNS_13QuietnetParamENS_4ViewIKtEENS5_ItEEPFlllPvES9_(
    nyxe::QuietnetContext*, const nyxe::QuietnetParam& param, nyxe::View<const std::uint16_t> noisy,
    nyxe::View<std::uint16_t> denoised, KEL_NYXE_ProgressCallback, void*) {
    // The wrapper's name carries the mangled parameter types of Quietnet_Process, so a change to
    // that signature needs a new name here too, or the linker no longer matches them.
    nyxe::copy_plane(noisy, denoised);
    if (!param.shown.empty()) return KEL_NYXE_OK; // a darker exposure
    const float white = static_cast<float>((1u << param.iInputBits) - 1);
    g_merged.create(noisy.height(), noisy.width(), CV_16UC1);
    nyxe::copy_plane(noisy, nyxe::view_of<std::uint16_t>(g_merged));
    g_merged -= param.iBlack; // ends at 0
    // convertTo rounds and saturates, so bright samples end at 65535. With 10 bits and a gain of 2
    // the factor is about 128.1: 500 above black becomes about 64060, and 600 is cut to 65535.
    g_merged.convertTo(g_merged, CV_16UC1, param.fGainG * kWhite / white);
    return KEL_NYXE_OK;
}

namespace nyxe::sim {
namespace {

// Seeded by the capture's number, so the sequence of draws can be repeated. Each draw moves the
// engine on: one added, removed or reordered changes what follows it for the same number.
class Dice {
public:
    explicit Dice(int capture) : engine_(static_cast<std::uint32_t>(capture)) {}

    float number(float low, float high) { return low + (high - low) * std::generate_canonical<float, 24>(engine_); }
    bool chance(float share) { return number(0, 1) < share; }
    // Items must not be empty, and the reference lives only as long as they do. The cap covers
    // number() rounding up to its high end, which would index one past the last.
    template <class Item> const Item& one_of(const std::vector<Item>& items) {
        return items[std::min(items.size() - 1, static_cast<std::size_t>(number(0, static_cast<float>(items.size()))))];
    }

private:
    std::mt19937 engine_;
};

// A part of the picture, with samples so close that it is sharp.
Scene make_scene(const cv::Mat& picture, Dice& dice) {
    constexpr int kWidth = 1024, kHeight = 768;
    constexpr float kSharp = 0.8f;
    // The smallest share of the width that leaves at least 1 / 0.8 = 1.25 picture pixels for each
    // scene sample, margins included. A picture too narrow for that is used whole, without a draw.
    const float least = (kWidth + 2 * Scene::kMargin) / kSharp / static_cast<float>(picture.cols);
    const float share = least < 1 ? dice.number(least, 1) : 1;
    const auto part = [&](int side) { return static_cast<int>(share * static_cast<float>(side)); };
    const int width = part(picture.cols), height = part(picture.rows);
    const auto place = [&](int room) { return static_cast<int>(dice.number(0, static_cast<float>(room))); };
    const cv::Rect rect(place(picture.cols - width), place(picture.rows - height), width, height);
    Scene scene = photo_scene(picture(rect), kWidth, kHeight);
    if (dice.chance(0.3f)) scene.movers = {walking_figure(scene), moving_lamp(scene)};
    // Replaces the figure and lamp if both chances hit, so about 30% of scenes get passers-by, 21%
    // the figure and lamp, and 49% neither.
    if (dice.chance(0.3f)) scene.movers = passers_by(scene, dice.number(0.03f, 0.3f));
    if (dice.chance(0.15f)) scene.sway = dice.number(1, 6);
    // Drawn in stops, so the factor runs from 1/8 to about 1.41.
    return scene.dimmed(std::exp2(dice.number(-3, 0.5f)));
}

struct Gains {
    float lowest = 1, highest = 79;
};

CaptureSettings make_settings(int capture, const Gains& gains, Dice& dice) {
    CaptureSettings settings;
    settings.exposures.clear();
    // The first bracket is listed twice to double its odds: 2 in 5, against 1 in 5 for each of the
    // others.
    const std::vector<std::vector<float>> brackets = {
        {-4, -2, 0, 0, 0, 0, 0}, {-4, -2, 0, 0, 0, 0, 0}, {-4, 0, 0, 0, 0}, {-2, 0, 0, 0, 0}, {-2, 0, 0, 0}};
    for (const float ev : dice.one_of(brackets)) settings.exposures.push_back({ev});
    // Even in stops, not in gain: from 1 to 79 half of the draws fall below about 8.9. Both ends
    // must be above 0 for the logarithm.
    settings.sensor_gain = std::exp2(dice.number(std::log2(gains.lowest), std::log2(gains.highest)));
    settings.white_balance = {dice.number(1.4f, 2.4f), 1, dice.number(1.3f, 2.2f)};
    settings.depth = dice.one_of(std::vector{10, 10, 12});
    settings.falloff = dice.number(0.2f, 0.9f);
    settings.shake = dice.number(1, 15);
    // Where a chance misses, here and below, the setting keeps its default from CaptureSettings.
    if (dice.chance(0.2f)) settings.blur = dice.number(3, 14);
    if (dice.chance(0.15f)) settings.rolling = dice.number(1, 4);
    if (dice.chance(0.1f)) settings.step = dice.number(0, 0.02f);
    if (dice.chance(0.2f)) settings.row_noise = dice.number(0, 0.5f);
    settings.seed = static_cast<std::uint32_t>(100000 + capture);
    return settings;
}

// White-balanced as the merged frame, whose white ends what is brighter.
cv::Mat make_truth(const SimulatedCapture& capture, int frame, const std::array<float, 3>& white_balance) {
    const cv::Mat light = capture.truth(frame);
    cv::Mat truth(light.size(), CV_16UC1);
    parallel_rows(light.rows, light.cols, [&](int y) {
        for (int x = 0; x < light.cols; ++x) {
            // In RGGB the sum of the parities is 0 at red, 1 at both greens and 2 at blue, which
            // is the index into the balance.
            const float balance = white_balance[static_cast<std::size_t>(y % 2 + x % 2)];
            // The cut at 1 comes before the scaling, so the largest value is 65535.5, which
            // truncates to 65535 and fits 16 bits. Light of 0.25 with a balance of 2 gives 32768.
            truth.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(std::min(light.at<float>(y, x) * balance, 1.0f) * kWhite + 0.5f);
        }
    });
    return truth;
}

bool make_pair(const cv::Mat& picture, int number, const Gains& gains, const std::string& out) {
    // Scene and settings draw from the same dice, so the scene's draws also decide which numbers
    // the settings get.
    Dice dice(number);
    const Scene scene = make_scene(picture, dice);
    const CaptureSettings settings = make_settings(number, gains, dice);
    const SimulatedCapture capture = simulate(scene, settings);
    SimulatedCapture frames = capture;
    // Without this, a capture that never reaches the denoiser would be saved with the frame of the
    // one before.
    g_merged.release();
    const tools::Shot shot = tools::shoot_exported(frames);
    if (shot.record.ending < Ending::kMerged || g_merged.empty()) return false;
    // Truth is taken at the reference frame the record names, so moving things stand where they do
    // in that frame.
    const cv::Mat truth = make_truth(capture, shot.record.reference, settings.white_balance);
    // Rounds the corners inwards to even coordinates, so the crop still starts on a red sample and
    // holds whole Bayer cells: a left of 3 becomes 4, a right of 101 becomes 100. Both images get
    // the same crop.
    const cv::Rect shown(cv::Point(shot.rect.left + 1, shot.rect.top + 1) / 2 * 2,
                         cv::Point(shot.rect.right, shot.rect.bottom) / 2 * 2);
    const std::string name = out + "/" + std::to_string(number);
    // PNG is lossless at each level, so a low one costs only file size.
    const std::vector<int> fast = {cv::IMWRITE_PNG_COMPRESSION, 1};
    return cv::imwrite(name + "-noisy.png", g_merged(shown), fast) &&
           cv::imwrite(name + "-truth.png", truth(shown), fast);
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    if (count < 4) {
        std::fprintf(stderr, "usage: training_pairs PICTURES OUT COUNT [FIRST [LOWEST HIGHEST]]\n");
        return 2;
    }
    std::vector<std::string> pictures;
    for (const auto& entry : std::filesystem::directory_iterator(arguments[1]))
        pictures.push_back(entry.path().string());
    // Directory order is unspecified. Sorting ties each capture number to the same picture as long
    // as the folder's contents stay the same.
    std::sort(pictures.begin(), pictures.end());
    if (pictures.empty()) return 1;
    std::filesystem::create_directories(arguments[2]);
    const int first = count > 4 ? std::atoi(arguments[4]) : 0, end = first + std::atoi(arguments[3]);
    nyxe::sim::Gains gains;
    // The gains count only as a pair: LOWEST alone leaves 1 to 79. The floor of 0.1 keeps the
    // lower logarithm finite.
    if (count > 6) gains = {std::max(0.1f, std::strtof(arguments[5], nullptr)), std::strtof(arguments[6], nullptr)};
    for (int number = first; number < end; ++number) {
        // Pictures are reused in turn: with 3 of them, capture 7 takes index 1. A file that imread
        // can't decode gives an empty Mat, which is reported below while the run goes on.
        const cv::Mat picture = cv::imread(pictures[static_cast<std::size_t>(number) % pictures.size()]);
        if (picture.empty() || !nyxe::sim::make_pair(picture, number, gains, arguments[2]))
            std::fprintf(stderr, "capture %d made no picture\n", number);
    }
    return 0;
}
