/*
 * Fills the tables that carry samples onto the network's gamma curve and back. On the way in,
 * black is subtracted, the gain applied and the result cut at white; on the way back the gain is
 * divided out, and black is not added again. Planes of equal gain point to one table, and the
 * whole set must test true before a table is read.
 */
#include "quietnet/transfer.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"

namespace nyxe::quietnet {
namespace {

constexpr double kGamma = 2.2;
constexpr float kCurveWhite = 65535;
constexpr int kCurveValues = 65536;
constexpr int kGrain = 4096; // powers worth a task

} // namespace

// white_ is declared before forward_, so it is set when the size is taken from it: black 64 and 10
// input bits give 1087, hence 1088 entries.
TransferTable::TransferTable(float gain, const QuietnetParam& param)
    : white_(param.iBlack + (1u << param.iInputBits) - 1), forward_(white_ + 1), inverse_(kCurveValues) {
    if (!*this) return;
    const int black = static_cast<int>(param.iBlack);
    const auto white_in = static_cast<float>(white_ - param.iBlack);
    const auto white_out = static_cast<float>((1u << param.iOutputBits) - 1);
    parallel_ranges(static_cast<int>(white_) + 1, kGrain, [&](int begin, int end) {
        for (int sample = begin; sample < end; ++sample) {
            // Samples below black count as 0. With gain 2 and 10 input bits, 512 above black
            // already reaches white.
            const float linear = std::min(gain * static_cast<float>(std::max(sample - black, 0)), white_in) / white_in;
            const auto curve = static_cast<float>(std::pow(static_cast<double>(linear), 1 / kGamma));
            forward_[static_cast<std::size_t>(sample)] = static_cast<std::uint16_t>(curve * kCurveWhite);
        }
    });
    parallel_ranges(kCurveValues, kGrain, [&](int begin, int end) {
        for (int value = begin; value < end; ++value) {
            const auto linear = static_cast<float>(std::pow(static_cast<float>(value) / kCurveWhite, kGamma));
            // A gain below 1 can lead beyond white.
            inverse_[static_cast<std::size_t>(value)] =
                static_cast<std::uint16_t>(std::min(white_out * linear / gain, white_out));
        }
    });
}

TransferTables::TransferTables(const QuietnetParam& param) {
    const float gains[4] = {param.fGainR, param.fGainG, param.fGainG, param.fGainB};
    int made = 0;
    for (int plane = 0; plane < 4; ++plane) {
        const auto* const same = std::find(gains, gains + plane, gains[plane]);
        // Only earlier planes are searched. Green stands twice in the list, so three tables are
        // enough.
        if (same != gains + plane) {
            planes_[plane] = planes_[same - gains];
            continue;
        }
        tables_[made] = TransferTable(gains[plane], param);
        planes_[plane] = &tables_[made++];
    }
}

TransferTables::operator bool() const {
    return std::all_of(planes_, planes_ + 4, [](const TransferTable* table) { return static_cast<bool>(*table); });
}

} // namespace nyxe::quietnet
