#include "nyxa/tone/tone_map.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/fast_log.h"
#include "base/guided_filter.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/tone/wide_frame.h"

namespace nyxe {

namespace {

constexpr float kBlack = 0x1p-18f; // the smallest step of a frame

constexpr float kShoulder = 0.7f; // of white: from here on highlights bend
constexpr std::size_t kRun = 64;  // neighbours that are passed over when none of them is that bright

// Highlights bend towards white, so that they keep shape and colour, and reach it where the frame itself is white:
// `white` is what full light becomes there without the bend, 1 or more.
float bend_to_white(float value, float white) {
    const float range = (white - kShoulder) / (1 - kShoulder);
    const float excess = std::max(value - kShoulder, 0.0f) / (1 - kShoulder);
    const float left = fast_exp2(std::max(range * fast_log2(std::max(1 - excess / range, 1e-6f)), -24.0f));
    const float bent = kShoulder + (1 - kShoulder) * (1 - left);
    return value > kShoulder ? bent : value; // exactly, or the rounding of `left` would lift the dark
}

void bend_samples(std::vector<float>& samples, const std::vector<float>& white_of_cells) {
    float* const values = samples.data();
    const float* const white = white_of_cells.data();
    for (std::size_t begin = 0; begin < samples.size(); begin += kRun) {
        const std::size_t end = std::min(begin + kRun, samples.size());
        if (*std::max_element(values + begin, values + end) <= kShoulder) continue;
        for (std::size_t i = begin; i < end; ++i) values[i] = bend_to_white(values[i], white[i / 2]);
    }
}

// Writes a line of samples, 1 = white in `values`, which get no less than the `least` gain.
void write_samples(const std::int32_t* frame, const std::vector<float>& values, float least, float white,
                   std::uint16_t* output) {
    for (std::size_t x = 0; x < values.size(); ++x) {
        const float value = std::max(values[x], least * static_cast<float>(frame[x]) * 0x1p-18f);
        output[x] = static_cast<std::uint16_t>(static_cast<int>(std::min(value, 1.0f) * white));
    }
}

// What a map does to a brightness. Highlights bend here as far as they keep their colour, else each colour bends by
// itself: `pale` is 0 or up to 1.
struct Gain {
    float most;
    float knee;

    float operator()(float luminance, float slope, float offset, float pale) const {
        luminance = std::max(luminance, kBlack);
        return bend(luminance, straight(luminance, slope, offset), offset, pale);
    }

    float straight(float luminance, float slope, float offset) const {
        return from_stops(slope * fast_log2(luminance + knee) + offset);
    }

    float bend(float luminance, float gain, float offset, float pale) const {
        const float wanted = luminance * gain;
        const float bent = bend_to_white(wanted, from_stops(offset)) / wanted;
        return gain * fast_exp2((1 - pale) * fast_log2(bent));
    }

    // What full light becomes before its colours bend.
    float white(float offset, float pale) const { return fast_exp2(pale * fast_log2(from_stops(offset))); }

    // Lamps get white, as they do for the eye and on film: with this gain even their weakest colour would be beyond
    // white. That of signs, lit windows and skin would not, and counts less the deeper their colour is.
    float pale(const Cell& cell, float luminance, float gain) const {
        constexpr float kStrong = 6; // what is less bright keeps its finest detail
        const float g = (cell.g_on_red + cell.g_on_blue) / 2;
        const float least = std::min(std::min(cell.r, cell.b), g), brightest = std::max(std::max(cell.r, cell.b), g);
        const float faint = 3 * gain * least * (least / std::max(brightest, kBlack)) - 1.5f;
        return std::clamp(luminance * most / kStrong - 1, 0.0f, 1.0f) * std::clamp(faint, 0.0f, 1.0f);
    }

    float from_stops(float stops) const { return std::min(fast_exp2(std::clamp(stops, 0.0f, 16.0f)), most); }
};

// The gains of a frame's cells, by their own brightness. Where an edge crosses a cell, that is neither the one side's
// nor the other's: there each sample takes the gain of the evenest of the four squares around it, or bright edges would
// be dotted.
class CellGains {
public:
    struct Row {
        std::vector<float> slope;
        std::vector<float> offset;
        std::vector<float> gain;
        std::vector<float> white;  // what full light becomes
        std::vector<float> pale;   // how far bright colours fade, 0 to 1
        std::vector<float> bright; // how far it counts as a highlight of the output, 0 to 1
        std::vector<float> contrast;
        std::vector<float> first_green; // from the left
        std::vector<float> second_green;
    };

    CellGains(const cv::Mat& frame, int bayer, const ToneMap& map)
        : frame_(frame), bayer_(bayer), positions_(bayer_positions(bayer)), gain_{map.most_gain, map.knee},
          slopes_(map.slope, frame.cols / 2, frame.rows / 2), offsets_(map.offset, frame.cols / 2, frame.rows / 2) {}

    void read(int y, std::vector<float>& scratch, Row& row) const {
        const auto width = static_cast<std::size_t>(frame_.cols / 2);
        for (std::vector<float>* list : {&row.slope, &row.offset, &row.gain, &row.white, &row.pale, &row.bright,
                                         &row.contrast, &row.first_green, &row.second_green})
            list->resize(width);
        slopes_.row(y, scratch, row.slope.data());
        offsets_.row(y, scratch, row.offset.data());
        const CellRow cells(frame_, y, bayer_);
        const bool red_first = positions_[kGreenOnRed] % 2 == 0;
        float* const first = (red_first ? row.first_green : row.second_green).data();
        float* const second = (red_first ? row.second_green : row.first_green).data();
        float *const gain = row.gain.data(), *const light = row.bright.data(), *const contrast = row.contrast.data();
        const float *const slope = row.slope.data(), *const offset = row.offset.data();
        const Gain gain_of = gain_; // a copy that no store can change, or compilers find no vector code
        for (std::size_t x = 0; x < width; ++x) {
            const Cell cell = cells[static_cast<int>(x)];
            light[x] = std::max(cell.luminance(), kBlack);
            contrast[x] = cell.contrast();
            first[x] = cell.g_on_red;
            second[x] = cell.g_on_blue;
        }
        for (std::size_t x = 0; x < width; ++x) gain[x] = gain_of.straight(light[x], slope[x], offset[x]);
        for (std::size_t begin = 0; begin < width; begin += kRun)
            bend_run(cells, begin, std::min(begin + kRun, width), row);
        // An edge along the diagonal of a cell's greens shows only in the squares that it shares with its neighbours.
        for (std::size_t x = 1; x + 1 < width; ++x) {
            const float before = Cell::contrast(row.second_green[x - 1], row.first_green[x]);
            const float after = Cell::contrast(row.second_green[x], row.first_green[x + 1]);
            row.contrast[x] = std::max(row.contrast[x], std::max(before, after));
        }
    }

    static bool has_edge(const Row& row, std::size_t x) { return row.contrast[x] > kEdge; }

    // The gains of the four samples of a cell with an edge.
    std::array<float, 4> at_edge(const Row& row, int x, int y) const {
        const auto at = static_cast<std::size_t>(x);
        float samples[4][4]; // the cell's in the middle
        for (int j = 0; j < 4; ++j) {
            const auto* line = frame_.ptr<std::int32_t>(mirrored(2 * y - 1 + j, frame_.rows));
            for (int i = 0; i < 4; ++i)
                samples[j][i] = static_cast<float>(line[mirrored(2 * x - 1 + i, frame_.cols)]) * 0x1p-18f;
        }
        float weights[3][3], lights[3][3]; // of the squares that share a sample with the cell
        for (int j = 0; j < 3; ++j)
            for (int i = 0; i < 3; ++i) {
                // Every square has all colours, in an order that depends on where it begins.
                const auto sample = [&](BayerChannel channel) {
                    const int place = positions_[channel] ^ ((j + 1) % 2 * 2 + (i + 1) % 2);
                    return samples[j + place / 2][i + place % 2];
                };
                const Cell square = {sample(kRed), sample(kGreenOnRed), sample(kGreenOnBlue), sample(kBlue)};
                weights[j][i] = 1 / (kNoise + square.contrast());
                lights[j][i] = weights[j][i] * square.luminance();
            }
        const auto around = [](const float(&of)[3][3], int i, int j) {
            return of[j][i] + of[j][i + 1] + of[j + 1][i] + of[j + 1][i + 1];
        };
        const float own = lights[1][1] / weights[1][1];
        const float edge = (row.contrast[at] - kEdge) / row.contrast[at];
        std::array<float, 4> gains;
        for (int i = 0; i < 4; ++i) {
            const float light = around(lights, i % 2, i / 2) / around(weights, i % 2, i / 2);
            gains[static_cast<std::size_t>(i)] =
                gain_(own + edge * (light - own), row.slope[at], row.offset[at], row.pale[at]);
        }
        return gains;
    }

private:
    // Finishes the gains of a few neighbours, whose light is in `bright`. Most of a picture needs no bend.
    void bend_run(const CellRow& cells, std::size_t begin, std::size_t end, Row& row) const {
        constexpr float kDark = 0.25f; // no colour of such a cell reaches the shoulder
        float *const gain = row.gain.data(), *const bright = row.bright.data();
        float *const white = row.white.data(), *const pale = row.pale.data();
        const float* const offset = row.offset.data();
        float brightest = 0;
        for (std::size_t x = begin; x < end; ++x) brightest = std::max(brightest, bright[x] * gain[x]);
        if (brightest <= kDark) {
            std::fill(white + begin, white + end, 1.0f);
            std::fill(pale + begin, pale + end, 0.0f);
            std::fill(bright + begin, bright + end, 0.0f);
            return;
        }
        const Gain gain_of = gain_;
        for (std::size_t x = begin; x < end; ++x)
            pale[x] = gain_of.pale(cells[static_cast<int>(x)], bright[x], gain[x]);
        for (std::size_t x = begin; x < end; ++x) {
            const float light = bright[x];
            gain[x] = gain_of.bend(light, gain[x], offset[x], pale[x]);
            white[x] = gain_of.white(offset[x], pale[x]);
            bright[x] = std::clamp(4 * light * gain[x] - 1, 0.0f, 1.0f);
        }
    }

    static constexpr float kNoise = 0.0002f; // contrast that says nothing
    static constexpr float kEdge = 0.002f;   // from here on an edge is likely

    // Keeps the colours in their places.
    static int mirrored(int place, int size) {
        return place < 0 ? -place : place < size ? place : 2 * size - 2 - place;
    }

    const cv::Mat& frame_;
    int bayer_;
    std::array<int, 4> positions_;
    Gain gain_;
    EnlargedPlane<float> slopes_;
    EnlargedPlane<float> offsets_;
};

// The gain of samples that lie a quarter of a cell nearer to a neighbour. Beyond an edge that says nothing.
float towards(float gain, float neighbour, float share) {
    constexpr float kEdge = 0.7f;
    const float step = neighbour - gain, far = step / (kEdge * gain);
    return gain + 0.25f * share * step * std::max(1 - far * far, 0.0f);
}

// With one gain for all of a cell, highlights that get brighter from cell to cell would show a grid. `beside` is the
// row of cells on the side where the samples lie.
void gains_of_samples(const CellGains::Row& row, const CellGains::Row& beside, std::vector<float>& line,
                      std::vector<float>& samples) {
    const std::size_t width = row.gain.size();
    line.resize(width + 2);
    samples.resize(2 * width);
    for (std::size_t x = 0; x < width; ++x) line[x + 1] = towards(row.gain[x], beside.gain[x], row.bright[x]);
    line[0] = line[1];
    line[width + 1] = line[width];
    for (std::size_t x = 0; x < width; ++x) {
        samples[2 * x] = towards(line[x + 1], line[x], row.bright[x]);
        samples[2 * x + 1] = towards(line[x + 1], line[x + 2], row.bright[x]);
    }
}

} // namespace

ToneMap fit_tone_map(const cv::Mat& luminance, const cv::Mat& picture, float most_gain, const cv::Mat& people) {
    constexpr int kColumns = 64;
    constexpr int kRadius = 5;      // an area is a sixth of the picture wide
    constexpr float kFlat = 0.2f;   // squared stops: areas with less variance get one gain
    constexpr float kKnee = 0.5f;   // of white, in the brightest shadows' light
    constexpr float kLights = 0.4f; // how much less what is white in that light counts
    constexpr float kPerson = 10;   // how much more people count
    const ToneTable& linear = dro_degamma_lut();
    const float most_stops = fast_log2(most_gain), knee = kKnee / most_gain;
    cv::Mat level(luminance.size(), CV_32FC1), gain(luminance.size(), CV_32FC1), weights(luminance.size(), CV_32FC1);
    cv::Mat mask = people;
    if (people.empty()) mask = cv::Mat::zeros(1, 1, CV_8UC1);
    const EnlargedPlane<std::uint8_t> persons(mask, luminance.cols, luminance.rows);
    parallel_ranges(luminance.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, person(static_cast<std::size_t>(luminance.cols));
        for (int y = begin; y < end; ++y) {
            persons.row(y, scratch, person.data());
            const auto* from = luminance.ptr<float>(y);
            const auto* to = picture.ptr<std::int16_t>(y);
            for (int x = 0; x < luminance.cols; ++x) {
                const float wanted = static_cast<float>(linear[static_cast<std::size_t>(to[x])]) / 4095;
                const float light = std::max(from[x], kBlack);
                level.at<float>(y, x) = fast_log2(light + knee);
                gain.at<float>(y, x) =
                    std::clamp(fast_log2(std::max(wanted, kBlack)) - fast_log2(light), 0.0f, most_stops);
                weights.at<float>(y, x) =
                    (1 + kPerson / 255 * person[static_cast<std::size_t>(x)]) / (1 + kLights * most_gain * light);
            }
        }
    });
    // All of the picture counts. In a smaller one thin lights would blend with the dark around them and lose theirs.
    const int columns = std::min(kColumns, level.cols);
    const cv::Size size(columns, std::max(columns * level.rows / level.cols, 1));
    const GuidedModel model = fit_guided_model(level, gain, kRadius, kFlat, cv::BORDER_REFLECT_101, size, weights);
    return {model.a, model.b, most_gain, knee};
}

void apply_tone_map(const cv::Mat& frame, int bayer, const ToneMap& map, cv::Mat& output, int output_bits) {
    const auto white = static_cast<float>((1 << output_bits) - 1);
    const CellGains gains(frame, bayer, map);
    const int width = frame.cols / 2, height = frame.rows / 2;
    parallel_ranges(height, 32, [&](int begin, int end) {
        std::array<CellGains::Row, 3> rows; // above, this one and below
        std::array<std::vector<float>, 2> lines;
        std::vector<float> scratch;
        gains.read(std::max(begin - 1, 0), scratch, rows[0]);
        gains.read(begin, scratch, rows[1]);
        for (int y = begin; y < end; ++y) {
            gains.read(std::min(y + 1, height - 1), scratch, rows[2]);
            const CellGains::Row& row = rows[1];
            gains_of_samples(row, rows[0], scratch, lines[0]);
            gains_of_samples(row, rows[2], scratch, lines[1]);
            for (int x = 0; x < width; ++x) {
                if (!CellGains::has_edge(row, static_cast<std::size_t>(x))) continue;
                const std::array<float, 4> edge = gains.at_edge(row, x, y);
                for (std::size_t i = 0; i < 4; ++i) lines[i / 2][2 * static_cast<std::size_t>(x) + i % 2] = edge[i];
            }
            for (const int line : {0, 1}) {
                const auto* in = frame.ptr<std::int32_t>(2 * y + line);
                std::vector<float>& samples = lines[static_cast<std::size_t>(line)];
                float* const values = samples.data();
                for (int x = 0; x < 2 * width; ++x) values[x] *= static_cast<float>(in[x]) * 0x1p-18f;
                bend_samples(samples, row.white);
                write_samples(in, samples, map.least_gain, white, output.ptr<std::uint16_t>(2 * y + line));
            }
            std::rotate(rows.begin(), rows.begin() + 1, rows.end());
        }
    });
}

} // namespace nyxe
