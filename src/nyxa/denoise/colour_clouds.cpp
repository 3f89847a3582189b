#include "nyxa/denoise/colour_clouds.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "base/lanes.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kRounds = 4; // each reaches twice as far as the one before
constexpr int kLanes = 8;  // and that of the last one
static_assert(kLanes == 1 << (kRounds - 1));

// One value for each area, eight at a time. Rows go on beyond their ends, where the last values are repeated.
class Plane {
public:
    explicit Plane(const ColourAreas& areas)
        : cols_(areas.cols()), pitch_((cols_ / kLanes + 3) * kLanes),
          values_(static_cast<std::size_t>(pitch_ * areas.rows())) {}

    Lanes8 at(int x, int y) const { return load_lanes(values_.data() + y * pitch_ + kLanes + x); }
    void set(int x, int y, Lanes8 lanes) { store_lanes(lanes, row(y) + x); }
    float* row(int y) { return values_.data() + y * pitch_ + kLanes; }

    void end_row(int y) {
        float* const values = row(y);
        std::fill_n(values - kLanes, kLanes, values[0]);
        std::fill_n(values + cols_, pitch_ - kLanes - cols_, values[cols_ - 1]);
    }

private:
    int cols_;
    int pitch_;
    std::vector<float> values_;
};

// How far red or blue stands above green, as a share of the light.
struct Colour {
    explicit Colour(const ColourAreas& areas) : value(areas), calmer(areas), noise(areas) {}

    // How certain it is that two areas differ, in deviations squared.
    Lanes8 apart(int x, int y, int other_x, int other_y) const {
        const Lanes8 difference = value.at(other_x, other_y) - value.at(x, y);
        return difference * difference / (noise.at(other_x, other_y) + noise.at(x, y));
    }

    Plane value, calmer;
    Plane noise; // variance
};

class Clouds {
public:
    explicit Clouds(ColourAreas& areas) : areas_(areas), light_(areas), red_(areas), blue_(areas) {
        parallel_each(areas.rows(), [&](int y) {
            read_light(y);
            read_colour(red_, kRedMean, kRedNoise, y);
            read_colour(blue_, kBlueMean, kBlueNoise, y);
        });
    }

    void dissolve() {
        float farthest = 9; // three deviations
        for (int round = 0; round < kRounds; ++round) {
            parallel_each(areas_.rows(), [&](int y) { calm_row(y, 1 << round, farthest); });
            std::swap(red_.value, red_.calmer);
            std::swap(blue_.value, blue_.calmer);
            farthest /= 3; // so much less noise is left
        }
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

    void read_colour(Colour& colour, ColourFact mean, ColourFact noise, int y) {
        constexpr float kDeviation = 1.25f / ColourAreas::kSide; // of an area's mean, by the mean size of noise
        constexpr float kRounding = 0.001f;
        const float *means = areas_.row(mean, y), *green = areas_.row(kGreenMean, y), *sizes = areas_.row(noise, y);
        const float* light = light_.row(y);
        for (int x = 0; x < areas_.cols(); ++x) {
            const float deviation = kDeviation * sizes[x] / light[x] + kRounding;
            colour.value.row(y)[x] = (means[x] - green[x]) / light[x];
            colour.noise.row(y)[x] = deviation * deviation;
        }
        colour.value.end_row(y);
        colour.noise.end_row(y);
    }

    // The mean of nine areas, `step` apart. They count less the more their colours differ, and their light.
    void calm_row(int y, int step, float farthest) {
        for (int x = 0; x < areas_.cols(); x += kLanes) {
            Lanes8 all = {}, red = {}, blue = {};
            for (const int down : {-step, 0, step})
                for (const int right : {-step, 0, step}) {
                    const int other_x = x + right, other_y = std::clamp(y + down, 0, areas_.rows() - 1);
                    const Lanes8 apart = red_.apart(x, y, other_x, other_y) + blue_.apart(x, y, other_x, other_y);
                    const Lanes8 light = light_.at(x, y), other_light = light_.at(other_x, other_y);
                    const Lanes8 darker = light < other_light ? light : other_light;
                    const float near = (down == 0 ? 2.0f : 1.0f) * (right == 0 ? 2.0f : 1.0f);
                    const Lanes8 counts = near * limited(1 - apart / farthest, 0, 1) * darker / (light + other_light);
                    all += counts;
                    red += counts * red_.value.at(other_x, other_y);
                    blue += counts * blue_.value.at(other_x, other_y);
                }
            red_.calmer.set(x, y, red / all);
            blue_.calmer.set(x, y, blue / all);
        }
        red_.calmer.end_row(y);
        blue_.calmer.end_row(y);
    }

    void write_colour(Colour& colour, ColourFact mean, ColourFact cloud, int y) {
        const float *green = areas_.row(kGreenMean, y), *light = light_.row(y), *value = colour.value.row(y);
        float *means = areas_.row(mean, y), *clouds = areas_.row(cloud, y);
        for (int x = 0; x < areas_.cols(); ++x) {
            const float calm = std::max(green[x] + value[x] * light[x], 0.0f);
            clouds[x] = means[x] - calm;
            means[x] = calm;
        }
    }

    ColourAreas& areas_;
    Plane light_;
    Colour red_, blue_;
};

} // namespace

void dissolve_colour_clouds(ColourAreas& areas) { Clouds(areas).dissolve(); }

} // namespace nyxe
