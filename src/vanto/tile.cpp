#include "vanto/tile.h"

#include <algorithm>
#include <cmath>

namespace nyxe::vanto {

using namespace registration;

namespace {

constexpr int kTaps = 4;
constexpr int kSamples = 2 * kPiece;

// The samples that a piece is made of: it begins this many before the piece, and is as wide as whole vectors.
constexpr int kBefore = 4;
constexpr int kSourceRows = kSamples + 10;
constexpr int kSourceCols = 32;
constexpr int kSameColour = kSamples / 2; // samples of a row that see one colour

using Colour = float[kSameColour];

// Cubic interpolation. The usual sharpness is 0.5; red and blue samples lie so far apart that a little more pays.
struct Kernel {
    std::array<float, kTaps> taps;

    Kernel(float t, float sharpness) {
        const auto near = [=](float d) { return ((2 - sharpness) * d - (3 - sharpness)) * d * d + 1; };
        const auto far = [=](float d) { return -sharpness * (((d - 5) * d + 8) * d - 4); };
        taps = {far(1 + t), near(t), near(1 - t), far(2 - t)};
    }
    // How much of the noise's variance is left.
    float noise() const {
        float sum = 0;
        for (const float tap : taps) sum += tap * tap;
        return sum;
    }
};

// A distance as whole steps and the rest.
struct Distance {
    int whole;
    float part;

    explicit Distance(double d) : whole(static_cast<int>(std::floor(d))), part(static_cast<float>(d - whole)) {}
};

// The samples around the place where a piece is found in the frame. Beyond the frame its edge is repeated. Even and odd
// columns lie apart, so that those of one colour are neighbours.
class Source {
public:
    // `x`, `y`: the cell at which the piece begins.
    Source(View<const std::uint16_t> frame, int x, int y) {
        const int left = 2 * x - kBefore;
        const int top = 2 * y - kBefore;
        const bool inside =
            left >= 0 && top >= 0 && left + kSourceCols <= frame.width() && top + kSourceRows <= frame.height();
        for (int j = 0; j < kSourceRows; ++j) {
            if (inside) {
                const std::uint16_t* from = frame.row(top + j) + left;
                for (int i = 0; i < kSourceCols / 2; ++i) {
                    samples_[j][0][i] = static_cast<float>(from[2 * i]);
                    samples_[j][1][i] = static_cast<float>(from[2 * i + 1]);
                }
                continue;
            }
            const std::uint16_t* from = frame.row(nearest(top + j, frame.height()));
            for (int i = 0; i < kSourceCols; ++i)
                samples_[j][i % 2][i / 2] = static_cast<float>(from[nearest(left + i, frame.width())]);
        }
    }

    // Every other sample from `x` on, `y` rows down, both counted from the beginning of the piece.
    const float* at(int x, int y) const { return &samples_[y + kBefore][(x + kBefore) % 2][(x + kBefore) / 2]; }

private:
    // The nearest place inside that sees the same colour.
    static int nearest(int i, int size) { return i < 0 ? i & 1 : i >= size ? size - 2 + (i & 1) : i; }

    float samples_[kSourceRows][2][kSourceCols / 2];
};

// Brings a piece to its place. Greens are found on every other sample of each row, so they are interpolated on their
// own finer lattice, which stands on its corner: its steps lead down to the right and up to the right.
class PieceShift {
public:
    // In cells.
    PieceShift(double x, double y)
        : x_(x), y_(y), across_(x_.part, 0.75f), down_(y_.part, 0.75f), falling_(x + y), rising_(x - y) {
        const Kernel fall(falling_.part, 0.5f);
        const Kernel rise(rising_.part, 0.5f);
        for (int i = 0; i < kTaps; ++i)
            for (int j = 0; j < kTaps; ++j) {
                const int f = falling_.whole + i - 1;
                const int r = rising_.whole + j - 1;
                greens_[static_cast<std::size_t>(kTaps * i + j)] = {f + r - 2 * x_.whole, f - r - 2 * y_.whole,
                                                                    fall.taps[static_cast<std::size_t>(i)] *
                                                                        rise.taps[static_cast<std::size_t>(j)]};
            }
        noise_ = 0.5f * (across_.noise() * down_.noise() + fall.noise() * rise.noise());
    }

    int x() const { return x_.whole; }
    int y() const { return y_.whole; }
    float noise() const { return noise_; }

    // `x` is the first sample of the colour, 0 or 1.
    void red_or_blue(const Source& source, int x, int y, Colour& out) const {
        const std::array<float, kTaps> down = down_.taps;
        const std::array<float, kTaps> across = across_.taps;
        const float* a = source.at(x - 2, y - 2);
        const float* b = source.at(x - 2, y);
        const float* c = source.at(x - 2, y + 2);
        const float* d = source.at(x - 2, y + 4);
        float row[kSameColour + kTaps];
        for (int i = 0; i < kSameColour + kTaps; ++i)
            row[i] = (down[0] * a[i] + down[1] * b[i]) + (down[2] * c[i] + down[3] * d[i]);
        for (int i = 0; i < kSameColour; ++i)
            out[i] = (across[0] * row[i] + across[1] * row[i + 1]) + (across[2] * row[i + 2] + across[3] * row[i + 3]);
    }

    void green(const Source& source, int x, int y, Colour& out) const {
        std::fill_n(out, kSameColour, 0.0f);
        const auto add = [&](const Tap& a, const Tap& b, const Tap& c, const Tap& d) {
            const float* from[4] = {source.at(x + a.x, y + a.y), source.at(x + b.x, y + b.y),
                                    source.at(x + c.x, y + c.y), source.at(x + d.x, y + d.y)};
            for (int i = 0; i < kSameColour; ++i)
                out[i] +=
                    (a.weight * from[0][i] + b.weight * from[1][i]) + (c.weight * from[2][i] + d.weight * from[3][i]);
        };
        // Written out, as compilers make slow code of the loop.
        add(greens_[0], greens_[1], greens_[2], greens_[3]);
        add(greens_[4], greens_[5], greens_[6], greens_[7]);
        add(greens_[8], greens_[9], greens_[10], greens_[11]);
        add(greens_[12], greens_[13], greens_[14], greens_[15]);
    }

private:
    struct Tap {
        int x, y; // from the sample at the same place of the source
        float weight;
    };

    Distance x_, y_;
    Kernel across_, down_;
    Distance falling_, rising_;
    std::array<Tap, kTaps * kTaps> greens_;
    float noise_;
};

void shift_piece(const Source& source, const RawLayout& layout, const PieceShift& shift, FrameTile& tile, int left,
                 int top) {
    constexpr float kLift = 32768.5f; // makes cutting off the fraction a rounding
    const auto unit = static_cast<float>(kSampleUnit << layout.shift);
    for (int y = 0; y < kSamples; ++y) {
        const int green = (y + layout.green) % 2; // the first one's column
        Colour colours[2];                        // of even and odd columns
        shift.green(source, green, y, colours[green]);
        shift.red_or_blue(source, 1 - green, y, colours[1 - green]);
        const int* black = &layout.black[static_cast<std::size_t>(y % 2 * 2)];
        const float lift[2] = {kLift - static_cast<float>(kSampleUnit * black[0]),
                               kLift - static_cast<float>(kSampleUnit * black[1])};
        std::int16_t* out = &tile.samples[top + y][left];
        for (int x = 0; x < kSamples; ++x) {
            const float lifted = std::min(std::max(colours[x % 2][x / 2] * unit + lift[x % 2], 0.0f), 65535.0f);
            out[x] = static_cast<std::int16_t>(static_cast<int>(lifted) - 32768);
        }
    }
}

} // namespace

void cut_tile(View<const std::uint16_t> frame, const RawLayout& layout, int left, int top, FrameTile& tile) {
    const int cols = frame.width() / 2;
    const int rows = frame.height() / 2;
    const int first = std::clamp(-left, 0, kTileSide);
    const int last = std::clamp(cols - left, first, kTileSide);
    for (int y = 0; y < kTileSamples; ++y) {
        const std::uint16_t* row = frame.row(2 * std::clamp(top + y / 2, 0, rows - 1) + y % 2);
        const int black[2] = {layout.black[static_cast<std::size_t>(y % 2 * 2)],
                              layout.black[static_cast<std::size_t>(y % 2 * 2 + 1)]};
        std::int16_t* out = tile.samples[y];
        const auto sample = [&](int x, int from) {
            return static_cast<std::int16_t>(kSampleUnit * ((row[from] << layout.shift) - black[x % 2]));
        };
        for (int x = 2 * first; x < 2 * last; ++x) out[x] = sample(x, 2 * left + x);
        for (int x = 0; x < 2 * first; ++x) out[x] = sample(x, x % 2);
        for (int x = 2 * last; x < kTileSamples; ++x) out[x] = sample(x, 2 * (cols - 1) + x % 2);
    }
    for (auto& row : tile.noise) std::fill(std::begin(row), std::end(row), 1.0f);
}

void cut_moved_tile(View<const std::uint16_t> frame, const RawLayout& layout, const PictureMotion& motion, int left,
                    int top, FrameTile& tile) {
    constexpr double kMiddle = 0.5 * (kPiece - 1);
    const cv::Size cells(frame.width() / 2, frame.height() / 2);
    for (int row = 0; row < kTilePieces; ++row)
        for (int col = 0; col < kTilePieces; ++col) {
            const cv::Point2d middle(left + col * kPiece + kMiddle, top + row * kPiece + kMiddle);
            const cv::Point2d moved = motion(middle);
            float& noise = tile.noise[row][col];
            noise = 0;
            // Also false for what is not a number.
            const bool shown = moved.x >= kMiddle - 1 && moved.y >= kMiddle - 1 && moved.x <= cells.width - kMiddle &&
                               moved.y <= cells.height - kMiddle;
            if (!shown) {
                for (int y = 0; y < kSamples; ++y)
                    std::fill_n(&tile.samples[kSamples * row + y][kSamples * col], kSamples, std::int16_t{0});
                continue;
            }
            const PieceShift shift(moved.x - kMiddle, moved.y - kMiddle);
            shift_piece(Source(frame, shift.x(), shift.y()), layout, shift, tile, kSamples * col, kSamples * row);
            noise = shift.noise();
        }
}

} // namespace nyxe::vanto
