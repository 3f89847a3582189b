/*
 * Grades the sharpness of a tile's blocks on its greens, as a display would show them, and turns
 * it into factors for the merge weights. The reference and a frame are measured with the same
 * tone, then the frame's map is overwritten by its ratio to the reference, and that ratio scales
 * the frame's weights. A map therefore holds either sharpness or ratios, depending on the step
 * reached.
 */
#include "vanto/tile_sharpness.h"

#include <algorithm>

#include <opencv2/core.hpp>

#include "base/mat.h"

namespace nyxe::vanto {

namespace {

// At even distances from black to white.
constexpr std::array<float, 64> kDisplay = {
    0.000000f, 0.073425f, 0.141052f, 0.199585f, 0.250366f, 0.295044f, 0.334839f, 0.371094f, 0.404724f, 0.436157f,
    0.465454f, 0.492798f, 0.518372f, 0.542358f, 0.564819f, 0.585999f, 0.606018f, 0.625000f, 0.643127f, 0.660461f,
    0.677002f, 0.692749f, 0.707825f, 0.722168f, 0.735779f, 0.748840f, 0.761230f, 0.773010f, 0.784302f, 0.793274f,
    0.801331f, 0.808350f, 0.814636f, 0.820740f, 0.826782f, 0.832764f, 0.838684f, 0.844543f, 0.850342f, 0.856079f,
    0.861755f, 0.867371f, 0.872986f, 0.878601f, 0.884155f, 0.889709f, 0.895203f, 0.900757f, 0.906311f, 0.911865f,
    0.917419f, 0.922974f, 0.928589f, 0.934204f, 0.939880f, 0.945618f, 0.951294f, 0.957031f, 0.962830f, 0.968567f,
    0.974365f, 0.980164f, 0.985962f, 0.991760f};

// Shares the map's memory, so it must not outlive the map, nor be written to when the map was
// const.
cv::Mat as_mat(const SharpnessMap& map) {
    return {kTileBlocks, kTileBlocks, CV_8UC1, const_cast<std::uint8_t*>(map[0].data())};
}

} // namespace

std::array<std::uint8_t, 1024> BuildToneLut(int black) {
    constexpr float kScale = 1.1f;
    constexpr auto kLast = static_cast<float>(kDisplay.size() - 1);
    std::array<std::uint8_t, 1024> lut{};
    // White is reached at 1/1.1 of the range above black. With black at 64 that is entry 936, and
    // from there on all entries are 253.
    const float step = kScale / static_cast<float>(static_cast<int>(lut.size()) - 1 - black);
    for (int i = black + 1; i < std::ssize(lut); ++i) {
        const float place = std::min(static_cast<float>(i - black) * step, 1.0f) * kLast;
        // Stops one before the last entry so that its successor exists; at the very end the share
        // is 1 and the last level comes out whole.
        const std::size_t before = std::min(static_cast<std::size_t>(place), kDisplay.size() - 2);
        const float share = place - static_cast<float>(before);
        const float level = kDisplay[before] * (1 - share) + kDisplay[before + 1] * share;
        lut[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(level * 255 + 0.5f);
    }
    return lut;
}

// The table takes 10-bit samples, so a 14-bit black of 1024 becomes 64 for it, while the guide
// itself gets black unshifted.
raw::ToneGuide display_tone(const RawLayout& layout) {
    // Greens alone are looked at, which white balance leaves as they are.
    return {layout.black[0], {1, 1, 1, 1}, BuildToneLut(layout.black[0] >> 4)};
}

void measure_sharpness(const FrameTile& tile, const RawLayout& layout, const raw::ToneGuide& tone,
                       SharpnessMap& sharpness) {
    cv::Mat samples(kTileSamples, kTileSamples, CV_16UC1);
    for (int y = 0; y < kTileSamples; ++y)
        for (int x = 0; x < kTileSamples; ++x)
            samples.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(std::max(tile.samples[y][x] / kSampleUnit + tone.black, 0));
    // Only the place of the greens matters here, so red and blue need not be told apart.
    const int bayer = layout.green == 0 ? ZBP_GRBG : ZBP_RGGB;
    const cv::Mat blocks =
        raw::block_sharpness(raw::BuildGreenBoxGuide(view_of<const std::uint16_t>(samples), tone, bayer));
    // Lands in the map itself only while size and type agree; otherwise copyTo would take new
    // memory and leave the map as it was.
    blocks.copyTo(as_mat(sharpness));
}

void compare_sharpness(const SharpnessMap& reference, SharpnessMap& sharpness) {
    // The ratios are complete before they are copied over the sharpness they were made from.
    raw::BuildSharpnessRatioMap(as_mat(sharpness), as_mat(reference)).copyTo(as_mat(sharpness));
}

// Scales weights that must already be set. A ratio of kSameSharpness changes nothing, one a fifth
// higher turns 0.5 into 0.6, and a weight of 0 stays 0.
void favour_sharp_frames(const SharpnessMap& ratios, BlockPlane& weights) {
    for (std::size_t y = 0; y < kTileBlocks; ++y)
        for (std::size_t x = 0; x < kTileBlocks; ++x)
            weights[y][x] *= static_cast<float>(ratios[y][x]) / raw::kSameSharpness;
}

} // namespace nyxe::vanto
