// Values that are known for small areas of a frame, with their noise. They lose it in a few rounds: each time an area
// takes over the mean of nine, itself in the middle, that differ by no more than noise; the next time they lie twice as
// far apart.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>
#include <vector>

#include "base/lanes.h"
#include "base/parallel.h"

namespace nyxe {

class NoisyAreas {
public:
    static constexpr int kLanes = 8; // areas side by side: no round may reach farther

    // Rows go on beyond their ends, where the last values are repeated.
    class Plane {
    public:
        Plane(int cols, int rows)
            : cols_(cols), pitch_((cols / kLanes + 3) * kLanes), values_(static_cast<std::size_t>(pitch_ * rows)) {}

        float* row(int y) { return values_.data() + y * pitch_ + kLanes; }
        const float* row(int y) const { return values_.data() + y * pitch_ + kLanes; }
        Lanes8 at(int x, int y) const { return load_lanes(row(y) + x); }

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

    NoisyAreas(int cols, int rows) : value(cols, rows), noise(cols, rows), calmer(cols, rows) {}

    void end_row(int y) {
        value.end_row(y);
        noise.end_row(y);
    }

    // How certain it is that two areas differ: in deviations, squared.
    Lanes8 apart(int x, int y, int other_x, int other_y) const {
        const Lanes8 difference = value.at(other_x, other_y) - value.at(x, y);
        return difference * difference / (noise.at(other_x, other_y) + noise.at(x, y));
    }

    Plane value;
    Plane noise;  // variance
    Plane calmer; // the values of the next round
};

// What is known of the areas loses its noise. `alike(x, y, other_x, other_y, farthest)` tells for eight areas side by
// side how much others count, 0..1: nothing from where apart() reaches `farthest`.
template <std::size_t kCount, class Alike>
void calm_areas(const std::array<NoisyAreas*, kCount>& all, int cols, int rows, int rounds, float farthest,
                Alike&& alike) {
    const auto calm = [&](int x, int y, int step) {
        Lanes8 counts = {}, sums[kCount] = {};
        for (const int down : {-step, 0, step})
            for (const int right : {-step, 0, step}) {
                const int other_x = x + right, other_y = std::clamp(y + down, 0, rows - 1);
                const float near = (down == 0 ? 2.0f : 1.0f) * (right == 0 ? 2.0f : 1.0f);
                const Lanes8 count = near * alike(x, y, other_x, other_y, farthest);
                counts += count;
                for (std::size_t i = 0; i < kCount; ++i) sums[i] += count * all[i]->value.at(other_x, other_y);
            }
        for (std::size_t i = 0; i < kCount; ++i) store_lanes(sums[i] / counts, all[i]->calmer.row(y) + x);
    };
    for (int round = 0; round < rounds; ++round) {
        parallel_each(rows, [&](int y) {
            for (int x = 0; x < cols; x += NoisyAreas::kLanes) calm(x, y, 1 << round);
            for (NoisyAreas* areas : all) areas->calmer.end_row(y);
        });
        for (NoisyAreas* areas : all) std::swap(areas->value, areas->calmer);
        farthest /= 2; // so much less noise is left
    }
}

inline void calm_light(NoisyAreas& light, int cols, int rows, float farthest) {
    constexpr int kRounds = 3;
    calm_areas<1>({&light}, cols, rows, kRounds, farthest, [&](int x, int y, int other_x, int other_y, float limit) {
        return limited(1 - light.apart(x, y, other_x, other_y) / limit, 0, 1);
    });
}

} // namespace nyxe
