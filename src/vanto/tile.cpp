#include "vanto/tile.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/lanes.h"

namespace nyxe::vanto {

using namespace registration;

namespace {

constexpr int kTaps = 4;
constexpr int kSamples = 2 * kPiece;

// The samples that a piece is made of begin this many before it, and their last ones lie so far behind it.
constexpr int kBefore = 4;
constexpr int kBehind = 6;
constexpr int kSameColour = kSamples / 2; // samples of a row that see one colour
static_assert(kSameColour * sizeof(float) == sizeof(Lanes8));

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

// What the frame shows above black where a row of pieces is found, which shift by about the same distance: memory is
// read in long runs. Beyond the frame its edge is repeated. Even and odd columns lie apart, so that those of one colour
// are neighbours.
class Source {
public:
    // `x`, `y`: the cell at which the first of these pieces begins.
    void read(View<const std::uint16_t> frame, const RawLayout& layout, int x, int y, int pieces) {
        left_ = x - kLeeway;
        top_ = y - kLeeway;
        pieces_ = pieces;
        const int left = 2 * left_ - kBefore, top = 2 * top_ - kBefore;
        const int cols = kSamples * pieces + kAround;
        const int first = std::clamp(-left, 0, cols), last = std::clamp(frame.width() - left, first, cols);
        for (int j = 0; j < kRows; ++j) {
            const int* black = &layout.black[static_cast<std::size_t>(j % 2 * 2)];
            const int even = black[0] >> layout.shift, odd = black[1] >> layout.shift;
            const std::uint16_t* from = frame.row(nearest(top + j, frame.height()));
            const auto cell = [&](int i, int column) {
                samples_[j][0][i] = static_cast<float>(from[column] - even);
                samples_[j][1][i] = static_cast<float>(from[column + 1] - odd);
            };
            for (int i = first / 2; i < last / 2; ++i) cell(i, left + 2 * i);
            for (int i = 0; i < first / 2; ++i) cell(i, 0);
            for (int i = last / 2; i < cols / 2; ++i) cell(i, frame.width() - 2);
        }
    }

    // Whether a piece was read that begins at this cell.
    bool holds(int x, int y) const {
        return x >= left_ && y >= top_ && x <= left_ + kPiece * (pieces_ - 1) + 2 * kLeeway && y <= top_ + 2 * kLeeway;
    }

    // The samples of such a piece, to be read at the places below.
    const float* piece(int x, int y) const { return samples_[2 * (y - top_)][0] + (x - left_); }

    // Every other sample from `x` on, `y` rows down, both counted from the beginning of the piece.
    static constexpr int kCols = kTileSamples + 32;
    static int place(int x, int y) {
        return kCols * (y + kBefore) + ((x + kBefore) & 1) * (kCols / 2) + ((x + kBefore) >> 1);
    }

    // So much further lies what is found `x` columns to the right and `y` rows down of an even or an odd column.
    template <int kOdd> static constexpr int step(int x, int y) {
        return kCols * y + ((kOdd + x) % 2 - kOdd) * (kCols / 2) + (kOdd + x) / 2;
    }

private:
    static constexpr int kLeeway = 1; // cells that a piece may lie beside the first one's distance
    static constexpr int kAround = kBefore + 4 * kLeeway + 16; // whole vectors reach further than the last sample
    static constexpr int kRows = kBefore + kSamples + kBehind + 4 * kLeeway;
    static_assert(kTileSamples + kAround <= kCols);

    // The nearest place inside that sees the same colour.
    static int nearest(int i, int size) { return i < 0 ? i & 1 : i >= size ? size - 2 + (i & 1) : i; }

    int left_ = 0, top_ = 0, pieces_ = 0;
    float samples_[kRows][2][kCols / 2];
};

// Brings a piece to its place. Greens are found on every other sample of each row, so they are interpolated on their
// own finer lattice, which stands on its corner: its steps lead down to the right and up to the right.
class PieceShift {
public:
    // In cells.
    PieceShift(double x, double y) : x_(x), y_(y), across_(x_.part, 0.75f), down_(y_.part, 0.75f) {
        const Distance falling(x + y), rising(x - y);
        const Kernel fall(falling.part, 0.5f);
        const Kernel rise(rising.part, 0.5f);
        for (std::size_t i = 0; i < kTaps; ++i)
            for (std::size_t j = 0; j < kTaps; ++j) greens_[kTaps * i + j] = fall.taps[i] * rise.taps[j];
        green_x_ = falling.whole + rising.whole - 2 - 2 * x_.whole;
        green_y_ = falling.whole - rising.whole - 2 * y_.whole;
        noise_ = 0.5f * (across_.noise() * down_.noise() + fall.noise() * rise.noise());
    }

    int x() const { return x_.whole; }
    int y() const { return y_.whole; }
    float noise() const { return noise_; }

    // Where the first tap of the first green sample lies, counted from that sample.
    int green_x() const { return green_x_; }

    // `x` is the first sample of the colour, 0 or 1.
    Lanes8 red_or_blue(const float* piece, int x, int y) const {
        const float* from = piece + Source::place(x - 2, y - 2);
        const auto down = [&](int i) {
            const auto row = [&](int j) { return load_lanes(from + 2 * j * Source::kCols + i); };
            return (down_.taps[0] * row(0) + down_.taps[1] * row(1)) +
                   (down_.taps[2] * row(2) + down_.taps[3] * row(3));
        };
        const Lanes8 a = down(0), e = down(4); // from the first and from the fifth sample on
        const Lanes8 b = __builtin_shufflevector(a, e, 1, 2, 3, 4, 5, 6, 7, 12);
        const Lanes8 c = __builtin_shufflevector(a, e, 2, 3, 4, 5, 6, 7, 12, 13);
        const Lanes8 d = __builtin_shufflevector(a, e, 3, 4, 5, 6, 7, 12, 13, 14);
        return (across_.taps[0] * a + across_.taps[1] * b) + (across_.taps[2] * c + across_.taps[3] * d);
    }

    // `kOdd` is 1 when the first tap lies in an odd column.
    template <int kOdd> Lanes8 green(const float* piece, int x, int y) const {
        const float* from = piece + Source::place(x + green_x_, y + green_y_);
        Lanes8 sum = {};
        for (int i = 0; i < kTaps; ++i) {
            const auto tap = [&](int j) {
                return greens_[static_cast<std::size_t>(kTaps * i + j)] *
                       load_lanes(from + Source::step<kOdd>(i + j, i - j));
            };
            sum += (tap(0) + tap(1)) + (tap(2) + tap(3));
        }
        return sum;
    }

private:
    Distance x_, y_;
    Kernel across_, down_;
    std::array<float, kTaps * kTaps> greens_;
    int green_x_, green_y_;
    float noise_;
};

// `kGreen` is the column of the first green sample, `kOdd` as above for its row.
template <int kGreen, int kOdd>
void shift_row(const float* piece, const PieceShift& shift, float unit, int y, std::int16_t* out) {
    constexpr float kLift = 32768.5f; // makes cutting off the fraction a rounding
    using Whole = std::int32_t __attribute__((vector_size(32)));
    using Pairs = std::uint32_t __attribute__((vector_size(32))); // an even and an odd sample in each
    const auto finish = [&](const Lanes8& colour) {
        constexpr int kMost = 65535;
        const Whole whole = __builtin_convertvector(colour * unit + kLift, Whole);
        const Whole positive = whole > 0 ? whole : Whole{};
        return reinterpret_cast<Pairs>(positive > kMost ? Whole{} + kMost : positive);
    };
    const Pairs green = finish(shift.green<kOdd>(piece, kGreen, y));
    const Pairs other = finish(shift.red_or_blue(piece, 1 - kGreen, y));
    const Pairs pairs = (kGreen == 0 ? green | other << 16 : other | green << 16) ^ 0x80008000; // 32768 less
    std::memcpy(out, &pairs, sizeof pairs);
}

// From the first row's green sample on, colours and columns take turns.
template <int kGreen, int kOdd>
void shift_rows(const float* piece, const PieceShift& shift, float unit, FrameTile& tile, int left, int top) {
    for (int y = 0; y < kSamples; y += 2) {
        shift_row<kGreen, kOdd>(piece, shift, unit, y, &tile.samples[top + y][left]);
        shift_row<1 - kGreen, 1 - kOdd>(piece, shift, unit, y + 1, &tile.samples[top + y + 1][left]);
    }
}

} // namespace

void cut_tile(View<const std::uint16_t> frame, const RawLayout& layout, int left, int top, FrameTile& tile) {
    const int cols = frame.width() / 2;
    const int rows = frame.height() / 2;
    const int first = 2 * std::clamp(-left, 0, kTileSide);
    const int last = 2 * std::clamp(cols - left, first / 2, kTileSide);
    for (int y = 0; y < kTileSamples; ++y) {
        const std::uint16_t* row = frame.row(2 * std::clamp(top + y / 2, 0, rows - 1) + y % 2);
        const int* black = &layout.black[static_cast<std::size_t>(y % 2 * 2)];
        const int unit = kSampleUnit << layout.shift, even = kSampleUnit * black[0], odd = kSampleUnit * black[1];
        std::int16_t* out = tile.samples[y];
        const auto cell = [&](int x, const std::uint16_t* from) {
            out[x] = static_cast<std::int16_t>(from[0] * unit - even);
            out[x + 1] = static_cast<std::int16_t>(from[1] * unit - odd);
        };
        for (int x = first; x < last; x += 2) cell(x, row + 2 * left + x);
        for (int x = 0; x < first; x += 2) cell(x, row);
        for (int x = last; x < kTileSamples; x += 2) cell(x, row + 2 * (cols - 1));
    }
    for (auto& row : tile.noise) std::fill(std::begin(row), std::end(row), 1.0f);
}

void cut_moved_tile(View<const std::uint16_t> frame, const RawLayout& layout, const PictureMotion& motion, int left,
                    int top, FrameTile& tile) {
    constexpr double kMiddle = 0.5 * (kPiece - 1);
    constexpr decltype(&shift_rows<0, 0>) kShift[2][2] = {{shift_rows<0, 0>, shift_rows<0, 1>},
                                                          {shift_rows<1, 0>, shift_rows<1, 1>}};
    const auto unit = static_cast<float>(kSampleUnit << layout.shift);
    const cv::Size cells(frame.width() / 2, frame.height() / 2);
    Source source;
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
            if (!source.holds(shift.x(), shift.y()))
                source.read(frame, layout, shift.x(), shift.y(), kTilePieces - col);
            kShift[layout.green][(layout.green + shift.green_x()) & 1](source.piece(shift.x(), shift.y()), shift, unit,
                                                                       tile, kSamples * col, kSamples * row);
            noise = shift.noise();
        }
}

} // namespace nyxe::vanto
