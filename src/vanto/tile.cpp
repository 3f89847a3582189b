#include "vanto/tile.h"

#include <algorithm>
#include <cmath>

namespace nyxe {

namespace {

constexpr int kTaps = 4;
constexpr int kSourceCells = kPiece + kTaps - 1;
constexpr int kSourceWidth = 2 * (kSourceCells + 1); // samples; a whole number of vectors

// Samples of one colour lie far apart, so what falls between them matters: this kernel keeps more of it than the usual
// -0.5 does, for a little more noise.
constexpr float kSharpness = -0.75f;

struct Kernel {
    std::array<float, kTaps> taps;

    explicit Kernel(float t) {
        const auto near = [](float d) { return ((kSharpness + 2) * d - (kSharpness + 3)) * d * d + 1; };
        const auto far = [](float d) { return kSharpness * (((d - 5) * d + 8) * d - 4); };
        taps = {far(1 + t), near(t), near(1 - t), far(2 - t)};
    }
    float noise() const {
        float sum = 0;
        for (const float tap : taps) sum += tap * tap;
        return sum;
    }
};

// Where one piece lies in the frame.
struct Place {
    int x, y;
    float part_x, part_y;

    Place(double u, double v)
        : x(static_cast<int>(std::floor(u))), y(static_cast<int>(std::floor(v))), part_x(static_cast<float>(u - x)),
          part_y(static_cast<float>(v - y)) {}
};

// The samples around a piece, straight from the frame or copied with its edge repeated.
class Source {
public:
    Source(View<const std::uint16_t> frame, int x, int y) {
        const int cols = frame.width() / 2;
        const int rows = frame.height() / 2;
        if (x >= 0 && y >= 0 && x + kSourceCells + 1 <= cols && y + kSourceCells <= rows) {
            view_ = frame.part(2 * x, 2 * y, kSourceWidth, 2 * kSourceCells);
            return;
        }
        for (int j = 0; j < 2 * kSourceCells; ++j) {
            const std::uint16_t* row = frame.row(2 * std::clamp(y + j / 2, 0, rows - 1) + j % 2);
            for (int i = 0; i < kSourceWidth; ++i) copy_[j][i] = row[2 * std::clamp(x + i / 2, 0, cols - 1) + i % 2];
        }
        view_ = {&copy_[0][0], kSourceWidth, 2 * kSourceCells};
    }
    Source(const Source&) = delete;

    const std::uint16_t* row(int y) const { return view_.row(y); }

private:
    std::uint16_t copy_[2 * kSourceCells][kSourceWidth];
    View<const std::uint16_t> view_;
};

void shift_piece(const Source& source, const RawScale& scale, const Kernel& across, const Kernel& down, FrameTile& tile,
                 int left, int top) {
    float rows[2 * kSourceCells][kSourceWidth];
    for (int y = 0; y < 2 * kSourceCells; ++y) {
        const std::uint16_t* from = source.row(y);
        for (int x = 0; x < kSourceWidth; ++x) rows[y][x] = static_cast<float>(from[x]);
    }
    constexpr float kLift = 32768.5f; // makes cutting off the fraction a rounding
    const auto unit = static_cast<float>(kSampleUnit << scale.shift);
    for (int y = 0; y < 2 * kPiece; ++y) {
        float row[kSourceWidth];
        for (int x = 0; x < kSourceWidth; ++x)
            row[x] = (down.taps[0] * rows[y][x] + down.taps[1] * rows[y + 2][x]) +
                     (down.taps[2] * rows[y + 4][x] + down.taps[3] * rows[y + 6][x]);
        const float lift[2] = {
            kLift - static_cast<float>(kSampleUnit * scale.black[static_cast<std::size_t>(y % 2 * 2)]),
            kLift - static_cast<float>(kSampleUnit * scale.black[static_cast<std::size_t>(y % 2 * 2 + 1)])};
        std::int16_t* out = &tile.samples[top + y][left];
        for (int x = 0; x < 2 * kPiece; ++x) {
            const float value = (across.taps[0] * row[x] + across.taps[1] * row[x + 2]) +
                                (across.taps[2] * row[x + 4] + across.taps[3] * row[x + 6]);
            const int lifted = static_cast<int>(value * unit + lift[x % 2]);
            out[x] = static_cast<std::int16_t>(std::clamp(lifted, 0, 65535) - 32768);
        }
    }
}

} // namespace

void cut_tile(View<const std::uint16_t> frame, const RawScale& scale, int left, int top, FrameTile& tile) {
    const int cols = frame.width() / 2;
    const int rows = frame.height() / 2;
    const int first = std::clamp(-left, 0, kTileSide);
    const int last = std::clamp(cols - left, first, kTileSide);
    for (int y = 0; y < kTileSamples; ++y) {
        const std::uint16_t* row = frame.row(2 * std::clamp(top + y / 2, 0, rows - 1) + y % 2);
        const int black[2] = {scale.black[static_cast<std::size_t>(y % 2 * 2)],
                              scale.black[static_cast<std::size_t>(y % 2 * 2 + 1)]};
        std::int16_t* out = tile.samples[y];
        const auto sample = [&](int x, int from) {
            return static_cast<std::int16_t>(kSampleUnit * ((row[from] << scale.shift) - black[x % 2]));
        };
        for (int x = 2 * first; x < 2 * last; ++x) out[x] = sample(x, 2 * left + x);
        for (int x = 0; x < 2 * first; ++x) out[x] = sample(x, x % 2);
        for (int x = 2 * last; x < kTileSamples; ++x) out[x] = sample(x, 2 * (cols - 1) + x % 2);
    }
    for (auto& row : tile.noise) std::fill(std::begin(row), std::end(row), 1.0f);
}

void cut_moved_tile(View<const std::uint16_t> frame, const RawScale& scale, const Homography& map, int left, int top,
                    FrameTile& tile) {
    constexpr double kMiddle = 0.5 * (kPiece - 1);
    const cv::Size cells(frame.width() / 2, frame.height() / 2);
    for (int row = 0; row < kTilePieces; ++row)
        for (int col = 0; col < kTilePieces; ++col) {
            const cv::Point2d middle(left + col * kPiece + kMiddle, top + row * kPiece + kMiddle);
            const cv::Point2d moved = map_point(map, middle);
            float& noise = tile.noise[row][col];
            noise = 0;
            // Also false for what is not a number.
            const bool shown = moved.x >= kMiddle - 1 && moved.y >= kMiddle - 1 && moved.x <= cells.width - kMiddle &&
                               moved.y <= cells.height - kMiddle;
            if (!shown) {
                for (int y = 0; y < 2 * kPiece; ++y)
                    std::fill_n(&tile.samples[2 * kPiece * row + y][2 * kPiece * col], 2 * kPiece, std::int16_t{0});
                continue;
            }
            const Place place(moved.x - kMiddle, moved.y - kMiddle);
            const Kernel across(place.part_x);
            const Kernel down(place.part_y);
            shift_piece(Source(frame, place.x - 1, place.y - 1), scale, across, down, tile, 2 * kPiece * col,
                        2 * kPiece * row);
            noise = across.noise() * down.noise();
        }
}

} // namespace nyxe
