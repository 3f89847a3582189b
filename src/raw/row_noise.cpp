#include "raw/row_noise.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <vector>

#include "base/median.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kPart = 64;       // samples of a row that are looked at together
constexpr int kNeighbours = 64; // rows of the same colours that a row is compared with

// The mean of each part of each row.
class RowParts {
public:
    explicit RowParts(const _tag_RAWImage& frame)
        : parts_(static_cast<std::size_t>(frame.width / kPart)),
          means_(static_cast<std::size_t>(frame.height) * parts_) {
        parallel_rows(frame.height, frame.width, [&](int y) {
            const std::uint16_t* samples = frame.view().row(y);
            float* means = &means_[static_cast<std::size_t>(y) * parts_];
            for (std::size_t part = 0; part < parts_; ++part, samples += kPart) {
                std::uint32_t sum = 0;
                for (int i = 0; i < kPart; ++i) sum += samples[i];
                means[part] = static_cast<float>(sum) / kPart;
            }
        });
    }

    std::size_t parts() const { return parts_; }
    const float* row(int y) const { return &means_[static_cast<std::size_t>(y) * parts_]; }

private:
    std::size_t parts_;
    std::vector<float> means_;
};

// By how much each row of a frame is brighter than those around it.
struct Rows {
    explicit Rows(const _tag_RAWImage& frame);

    std::vector<float> offsets; // as its dark and even parts tell, which know it best
    std::vector<float> edges;   // as all parts tell alike: mostly what the scene shows
    float error;                // standard deviation that the samples' own noise gives the offsets
};

Rows::Rows(const _tag_RAWImage& frame) : offsets(static_cast<std::size_t>(frame.height)), edges(offsets.size()) {
    const RowParts means(frame);
    const float brightest = static_cast<float>(white_level(frame.depth)) / 4;
    std::vector<float> variances(offsets.size());
    parallel_rows(frame.height, kNeighbours * static_cast<int>(means.parts()), [&](int y) {
        const float* row = means.row(y);
        std::vector<float> sums(means.parts()), squares(means.parts());
        const int first = std::clamp(y - kNeighbours, y % 2, frame.height - 2 * kNeighbours - 2 + y % 2);
        for (int i = 0; i <= kNeighbours; ++i) {
            const float* other = means.row(first + 2 * i);
            for (std::size_t part = 0; part < sums.size(); ++part) {
                const float difference = row[part] - other[part];
                sums[part] += difference;
                squares[part] += difference * difference;
            }
        }
        float weights = 1e-9f, sum = 0, edge = 0;
        for (std::size_t part = 0; part < sums.size(); ++part) {
            const float mean = sums[part] / kNeighbours;
            edge += mean;
            if (row[part] > brightest) continue;
            const float variance = squares[part] / kNeighbours - mean * mean + 1;
            const float most = 3 * std::sqrt(variance); // beyond it lies an edge
            weights += 1 / variance;
            sum += std::clamp(mean, -most, most) / variance;
        }
        const auto at = static_cast<std::size_t>(y);
        offsets[at] = sum / weights;
        edges[at] = edge;
        variances[at] = 1 / weights;
    });
    error = std::sqrt(median(variances));
}

struct Range {
    int begin, end;
};

// The sum of products of the rows with those that lie `shift` further down in the other frame.
float product(const std::vector<float>& own, const std::vector<float>& other, Range rows, int shift = 0) {
    constexpr int kLanes = 8; // sums that don't wait for each other
    const int begin = std::max(rows.begin, -shift);
    const int count = std::min(rows.end, static_cast<int>(own.size()) - shift) - begin;
    const float *a = &own[static_cast<std::size_t>(begin)], *b = &other[static_cast<std::size_t>(begin + shift)];
    float sums[kLanes] = {};
    int y = 0;
    for (; y + kLanes <= count; y += kLanes)
        for (int i = 0; i < kLanes; ++i) sums[i] += a[y + i] * b[y + i];
    for (; y < count; ++y) sums[0] += a[y] * b[y];
    return std::accumulate(sums, sums + kLanes, 0.0f);
}

int best_shift(const std::vector<float>& own, const std::vector<float>& other, Range rows, Range shifts) {
    int best = shifts.begin;
    float most = -1;
    for (int shift = shifts.begin; shift < shifts.end; ++shift)
        if (const float found = product(own, other, rows, shift); found > most) {
            most = found;
            best = shift;
        }
    return best;
}

// What lies in the scene, such as blinds, is in the other frames too, as far away as the hand has moved. Where that
// is much of what tells the rows apart, none of it counts.
std::vector<float> without_scene(const std::vector<Rows>& frames, std::size_t frame) {
    constexpr int kReach = 128;    // rows that a hand moves between two frames
    constexpr int kTurn = 4;       // and by how many more at an end of the picture
    constexpr int kBlock = 64;     // rows that are judged together, by
    constexpr int kWindow = 256;   // those around them
    constexpr float kMuch = 0.04f; // of their power, for each other frame; chance makes a third of it
    constexpr float kLeastMuch = 0.1f, kMostMuch = 0.3f;
    const Rows& own = frames[frame];
    const int height = static_cast<int>(own.offsets.size());
    std::vector<int> shifts(frames.size());
    parallel_each(static_cast<int>(frames.size()), [&](int i) {
        const auto other = static_cast<std::size_t>(i);
        shifts[other] = best_shift(own.edges, frames[other].edges, {0, height}, {-kReach, kReach + 1});
    });
    const float much = std::clamp(kMuch * static_cast<float>(frames.size() - 1), kLeastMuch, kMostMuch);
    std::vector<float> offsets = own.offsets;
    parallel_each((height + kBlock - 1) / kBlock, [&](int block) {
        const int top = std::clamp(block * kBlock + (kBlock - kWindow) / 2, 0, height - kWindow);
        const Range window = {top, top + kWindow};
        std::vector<float> scene(own.offsets.size());
        for (std::size_t i = 0; i < frames.size(); ++i) {
            if (i == frame) continue;
            const std::vector<float>& other = frames[i].offsets;
            const int shift = best_shift(own.offsets, other, window, {shifts[i] - kTurn, shifts[i] + kTurn + 1});
            for (int y = std::max(top, -shift); y < std::min(window.end, height - shift); ++y)
                scene[static_cast<std::size_t>(y)] += other[static_cast<std::size_t>(y + shift)];
        }
        const float alike = std::max(product(own.offsets, scene, window), 0.0f);
        const float power = product(scene, scene, window) * product(own.offsets, own.offsets, window);
        if (alike * alike <= much * power) return;
        const float left = std::max(2 - alike * alike / (much * power), 0.0f);
        for (int y = block * kBlock; y < std::min((block + 1) * kBlock, height); ++y)
            offsets[static_cast<std::size_t>(y)] *= left;
    });
    return offsets;
}

float deviation(const std::vector<float>& offsets) {
    std::vector<float> sizes;
    for (const float offset : offsets)
        if (offset != 0) sizes.push_back(std::abs(offset));
    return 1.4826f * median(sizes);
}

void subtract(const _tag_RAWImage& frame, const std::vector<float>& offsets, float error) {
    constexpr float kMost = 4; // standard deviations; a line that stands out more is none of the sensor's
    const float size = deviation(offsets);
    if (size <= error) return;
    const float sure = 1 - error * error / (size * size);
    const int clipped = static_cast<int>(clipped_level(frame.depth));
    parallel_rows(frame.height, frame.width, [&](int y) {
        const float offset = offsets[static_cast<std::size_t>(y)];
        const int step = std::abs(offset) < kMost * size ? static_cast<int>(std::lround(sure * offset)) : 0;
        if (step == 0) return;
        std::uint16_t* row = frame.view().row(y);
        for (int x = 0; x < frame.width; ++x)
            if (row[x] < clipped) row[x] = static_cast<std::uint16_t>(std::clamp(row[x] - step, 0, clipped));
    });
}

} // namespace

bool calm_row_noise(std::span<const _tag_RAWImage> frames) {
    constexpr float kPlain = 2; // times what the samples' own noise makes of even rows
    std::vector<Rows> rows;
    for (const _tag_RAWImage& frame : frames) {
        rows.emplace_back(frame);
        if (rows.size() == 2 && deviation(without_scene(rows, 0)) < kPlain * rows[0].error) return false;
    }
    for (std::size_t i = 0; i < frames.size(); ++i) subtract(frames[i], without_scene(rows, i), rows[i].error);
    return true;
}

} // namespace nyxe
