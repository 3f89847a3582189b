/*
 * Smooths raw tiles among samples of one colour, turns the result into bytes as a display would
 * show it, and compares two such guides into one signed step per Bayer cell around kSameTone.
 * ToneGuides fills its tables once; build then takes a row at a time through sums_ into means_ and
 * looks the means up. Both buffers are shared scratch space, so one object can't serve two builds
 * at once although build is const. Box filtering also carries its column sums from row to row,
 * which fixes the order of the rows.
 */
#include "vanto/plain/difference_maps.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>

namespace nyxe::vanto::plain {

namespace {

// Sets the padding of sums_, 4 entries at each end. A box with a longer reach needs a larger value
// here.
constexpr int kMostReach = 2; // cells

// At even distances from black to white.
constexpr std::array<float, 64> kDisplay = {
    0.000000f, 0.073425f, 0.141052f, 0.199585f, 0.250366f, 0.295044f, 0.334839f, 0.371094f, 0.404724f, 0.436157f,
    0.465454f, 0.492798f, 0.518372f, 0.542358f, 0.564819f, 0.585999f, 0.606018f, 0.625000f, 0.643127f, 0.660461f,
    0.677002f, 0.692749f, 0.707825f, 0.722168f, 0.735779f, 0.748840f, 0.761230f, 0.773010f, 0.784302f, 0.793274f,
    0.801331f, 0.808350f, 0.814636f, 0.820740f, 0.826782f, 0.832764f, 0.838684f, 0.844543f, 0.850342f, 0.856079f,
    0.861755f, 0.867371f, 0.872986f, 0.878601f, 0.884155f, 0.889709f, 0.895203f, 0.900757f, 0.906311f, 0.911865f,
    0.917419f, 0.922974f, 0.928589f, 0.934204f, 0.939880f, 0.945618f, 0.951294f, 0.957031f, 0.962830f, 0.968567f,
    0.974365f, 0.980164f, 0.985962f, 0.991760f};

// The first and the last cell of a row count again beyond its ends.
template <class T> void repeat_ends(T* row, int width) {
    // The row needs 4 spare entries at each end. Whole cells are copied so that colours stay in
    // their columns: with a width of 8, the first round fills -2, -1 and 8, 9, the second -4, -3
    // and 10, 11.
    for (int i = 1; i <= kMostReach; ++i) {
        std::memcpy(row - 2 * i, row, 2 * sizeof(T));
        std::memcpy(row + width + 2 * (i - 1), row + width - 2, 2 * sizeof(T));
    }
}

// The median: 5, 9, 7 gives max(5, min(9, 7)) = 7.
template <class T> T middle(T a, T b, T c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// The row of the same colours, `cells` further down.
const std::uint16_t* row_beside(View<const std::uint16_t> tile, int y, int cells) {
    // The clamp counts in cells and y % 2 is added afterwards, so the top and bottom edges repeat
    // a row of the right colours: one cell above row 1 is row 1 itself.
    return tile.row(2 * std::clamp(y / 2 + cells, 0, tile.height() / 2 - 1) + y % 2);
}

} // namespace

std::array<std::uint8_t, 1024> BuildToneLut(int black) {
    constexpr float kScale = 1.1f;
    constexpr auto kLast = static_cast<float>(kDisplay.size() - 1);
    std::array<std::uint8_t, 1024> lut{};
    // White is reached at 1 / 1.1 of the way from black to the end: with black at 64, from sample
    // 936 on. Samples up to black keep the 0 they start with.
    const float step = kScale / static_cast<float>(static_cast<int>(lut.size()) - 1 - black);
    for (int i = black + 1; i < std::ssize(lut); ++i) {
        const float place = std::min(static_cast<float>(i - black) * step, 1.0f) * kLast;
        // At white, place is 63 and before stops at 62, so the share is 1 and the entry after it
        // still exists.
        const std::size_t before = std::min(static_cast<std::size_t>(place), kDisplay.size() - 2);
        const float share = place - static_cast<float>(before);
        const float level = kDisplay[before] * (1 - share) + kDisplay[before + 1] * share;
        lut[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(level * 255 + 0.5f);
    }
    return lut;
}

ToneGuides::ToneGuides(const raw::ToneGuide& tone, GuideFilter filter, int width, void* memory_manager)
    : filter_(filter), levels_(4, memory_manager),
      sums_(static_cast<std::size_t>(width + 4 * kMostReach), memory_manager),
      means_(static_cast<std::size_t>(width), memory_manager) {
    // Without the tables there is nothing to fill; the caller learns of it through operator bool.
    if (!levels_) return;
    for (std::size_t position = 0; position < 4; ++position)
        for (std::size_t i = 0; i < levels_[position].size(); ++i)
            levels_[position][i] = static_cast<std::uint8_t>(raw::tone_of(static_cast<int>(i), tone, position));
}

template <int kReach> void ToneGuides::box_row(View<const std::uint16_t> tile, int y) const {
    // Rounded down to 455 for 9 samples and 163 for 25, so a mean comes out slightly low but can't
    // exceed the largest sample, which keeps 14-bit input inside the tables.
    constexpr std::uint32_t kShare = 4096 / ((2 * kReach + 1) * (2 * kReach + 1));
    std::uint32_t* sums = sums_.data() + 2 * kMostReach;
    const int width = tile.width();
    if (y < 2) { // else the window moves down by one cell
        std::fill_n(sums, width, 0u);
        for (int i = -kReach; i <= kReach; ++i) {
            const std::uint16_t* row = row_beside(tile, y, i);
            for (int x = 0; x < width; ++x) sums[x] += row[x];
        }
    }
    // The padding is renewed for each row, as the update at the end of the method changes only the
    // columns inside.
    repeat_ends(sums, width);
    std::uint16_t* means = means_.data();
    for (int x = 0; x < width; ++x) {
        std::uint32_t sum = sums[x];
        for (int i = 1; i <= kReach; ++i) sum += sums[x - 2 * i] + sums[x + 2 * i];
        means[x] = static_cast<std::uint16_t>((sum * kShare + 2048) >> 12);
    }
    // The sums are made ready for row y + 2. Rows clamped at an edge enter and leave as often as
    // the window counts them, so the sums stay exact. A negative step wraps in unsigned arithmetic
    // and still adds up correctly.
    const std::uint16_t *next = row_beside(tile, y, kReach + 1), *oldest = row_beside(tile, y, -kReach);
    for (int x = 0; x < width; ++x) sums[x] += static_cast<std::uint32_t>(next[x] - oldest[x]);
}

// Takes the median down each column, then across three columns of the same colour. This
// approximates a 3 x 3 median at less work, and unlike box_row it carries nothing over to the next
// row.
void ToneGuides::median_row(View<const std::uint16_t> tile, int y) const {
    const std::uint16_t *above = row_beside(tile, y, -1), *here = tile.row(y), *below = row_beside(tile, y, 1);
    std::uint32_t* columns = sums_.data() + 2 * kMostReach;
    for (int x = 0; x < tile.width(); ++x) columns[x] = middle(above[x], here[x], below[x]);
    repeat_ends(columns, tile.width());
    std::uint16_t* means = means_.data();
    for (int x = 0; x < tile.width(); ++x)
        means[x] = static_cast<std::uint16_t>(middle(columns[x - 2], columns[x], columns[x + 2]));
}

// The means index tables of 16384 entries, so samples must have been brought to 14 bits before.
// The width must be even and no more than the constructor was given.
void ToneGuides::build(View<const std::uint16_t> tile, View<std::uint8_t> guide) const {
    for (int parity = 0; parity < 2; ++parity) // the rows of one colour pair after another
        for (int y = parity; y < tile.height(); y += 2) {
            switch (filter_) {
            case GuideFilter::kMedian: median_row(tile, y); break;
            case GuideFilter::kBox3: box_row<1>(tile, y); break;
            case GuideFilter::kBox5: box_row<2>(tile, y); break;
            }
            const std::uint8_t *even = levels_[static_cast<std::size_t>(2 * parity)].data(),
                               *odd = levels_[static_cast<std::size_t>(2 * parity + 1)].data();
            std::uint8_t* out = guide.row(y);
            for (int x = 0; x < tile.width(); x += 2) {
                out[x] = even[means_[static_cast<std::size_t>(x)]];
                out[x + 1] = odd[means_[static_cast<std::size_t>(x + 1)]];
            }
        }
}

void CompareGuides(View<const std::uint8_t> reference, View<const std::uint8_t> guide, int green, int dead_zone,
                   View<std::uint8_t> differences) {
    constexpr int kMost = 15;      // in the map
    constexpr int kPreferred = 10; // by so much red and blue must differ more than the greens to be taken
    // Keeps the sign; on a tie the first one stays.
    const auto larger = [](int a, int b) { return std::abs(b) > std::abs(a) ? b : a; };
    for (int y = 0; y < differences.height(); ++y) {
        const std::uint8_t *a = reference.row(2 * y), *c = reference.row(2 * y + 1);
        const std::uint8_t *b = guide.row(2 * y), *d = guide.row(2 * y + 1);
        std::uint8_t* out = differences.row(y);
        for (int x = 0; x < differences.width(); ++x) {
            // The two diagonals of the cell. One holds both greens, the other red and blue, and
            // `green` tells which.
            const int falling = larger(b[2 * x] - a[2 * x], d[2 * x + 1] - c[2 * x + 1]);
            const int rising = larger(b[2 * x + 1] - a[2 * x + 1], d[2 * x] - c[2 * x]);
            const int greens = green == 0 ? falling : rising, others = green == 0 ? rising : falling;
            // Greens at 6 and others at -17 differ by 11 in size, so -17 is taken. With a dead
            // zone of 10, -7 is left, the shift rounds it down to -4, and the map gets 124.
            const int difference = std::abs(others) - std::abs(greens) > kPreferred ? others : greens;
            const int beyond = difference - std::clamp(difference, -dead_zone, dead_zone);
            out[x] = static_cast<std::uint8_t>(kSameTone + std::clamp(beyond >> 1, -kMost, kMost));
        }
    }
}

void BuildGreenToneGuide(View<const std::uint16_t> tile, int green, const raw::ToneGuide& tone,
                         View<std::uint8_t> guide) {
    for (int y = 0; y < guide.height(); ++y) {
        // The greens lie on a diagonal, so the lower row has its own in the other column.
        const std::uint16_t *upper = tile.row(2 * y) + green, *lower = tile.row(2 * y + 1) + 1 - green;
        std::uint8_t* out = guide.row(y);
        // Dividing by 32 takes the mean of both greens and brings 14 bits to 10: twice 8000 gives
        // 500. Two white samples would round up to 1024, hence the limit.
        for (int x = 0; x < guide.width(); ++x)
            out[x] = tone.curve[static_cast<std::size_t>(std::min((upper[2 * x] + lower[2 * x] + 16) >> 5, 1023))];
    }
}

} // namespace nyxe::vanto::plain
