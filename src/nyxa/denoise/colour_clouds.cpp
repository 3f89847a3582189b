#include "nyxa/denoise/colour_clouds.h"

#include <algorithm>

#include "base/parallel.h"
#include "nyxa/denoise/noisy_areas.h"

namespace nyxe {

namespace {

// Red and blue of the areas: how far they stand above green, as shares of the light.
class Clouds {
public:
    explicit Clouds(ColourAreas& areas)
        : areas_(areas), light_(areas.cols(), areas.rows()), red_(areas.cols(), areas.rows()),
          blue_(areas.cols(), areas.rows()) {
        parallel_each(areas.rows(), [&](int y) {
            read_light(y);
            read_colour(red_, kRedMean, kRedNoise, y);
            read_colour(blue_, kBlueMean, kBlueNoise, y);
        });
    }

    void dissolve() {
        // Areas of one colour may differ in their light, but those that do are seldom parts of one thing.
        const auto alike = [&](int x, int y, int other_x, int other_y, float farthest) {
            const Lanes8 apart = red_.apart(x, y, other_x, other_y) + blue_.apart(x, y, other_x, other_y);
            const Lanes8 light = light_.at(x, y), other_light = light_.at(other_x, other_y);
            const Lanes8 darker = light < other_light ? light : other_light;
            return limited(1 - apart / farthest, 0, 1) * 2 * darker / (light + other_light);
        };
        constexpr int kRounds = 4;
        constexpr float kFarthest = 9; // three deviations
        calm_areas<2>({&red_, &blue_}, areas_.cols(), areas_.rows(), kRounds, kFarthest, alike);
        parallel_each(areas_.rows(), [&](int y) {
            write_colour(red_, kRedMean, kRedCloud, y);
            write_colour(blue_, kBlueMean, kBlueCloud, y);
        });
    }

private:
    void read_light(int y) {
        constexpr float kBlack = 16; // of 14 bits: what is darker has no colour to speak of
        const float *red = areas_.row(kRedMean, y), *green = areas_.row(kGreenMean, y);
        const float* blue = areas_.row(kBlueMean, y);
        for (int x = 0; x < areas_.cols(); ++x) light_.row(y)[x] = (red[x] + 2 * green[x] + blue[x]) / 4 + kBlack;
        light_.end_row(y);
    }

    void read_colour(NoisyAreas& colour, ColourFact mean, ColourFact noise, int y) {
        constexpr float kDeviation = 1.25f / ColourAreas::kSide; // of an area's mean, by the mean size of noise
        constexpr float kRounding = 0.001f;
        const float *means = areas_.row(mean, y), *green = areas_.row(kGreenMean, y), *sizes = areas_.row(noise, y);
        const float* light = light_.row(y);
        for (int x = 0; x < areas_.cols(); ++x) {
            const float deviation = kDeviation * sizes[x] / light[x] + kRounding;
            colour.value.row(y)[x] = (means[x] - green[x]) / light[x];
            colour.noise.row(y)[x] = deviation * deviation;
        }
        colour.end_row(y);
    }

    void write_colour(const NoisyAreas& colour, ColourFact mean, ColourFact cloud, int y) {
        const float *green = areas_.row(kGreenMean, y), *light = light_.row(y), *value = colour.value.row(y);
        float *means = areas_.row(mean, y), *clouds = areas_.row(cloud, y);
        for (int x = 0; x < areas_.cols(); ++x) {
            const float calm = std::max(green[x] + value[x] * light[x], 0.0f);
            clouds[x] = means[x] - calm;
            means[x] = calm;
        }
    }

    ColourAreas& areas_;
    NoisyAreas::Plane light_;
    NoisyAreas red_, blue_;
};

} // namespace

void dissolve_colour_clouds(ColourAreas& areas) { Clouds(areas).dissolve(); }

} // namespace nyxe
