/*
 * Checks a record from its plain numbers to its frames and then the lens shading table, and stops
 * at the first failure with a line in the log. The order matters: the count comes before input[0]
 * is read, the depth before the levels that may need it, and the frames before the table that is
 * measured against them.
 */
#include "lumfa/check.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/module_log.h"
#include "base/raw_format.h"

namespace nyxe::lumfa {

namespace {

constexpr int kSmallestSide = 512; // the search needs images of 256 Bayer cells

bool refuse(const char* reason) {
    printf("lumfa_check failed : %s\n", reason);
    return false;
}

// Infinity would pass the comparison alone.
bool positive(float value) { return std::isfinite(value) && value > 0.0f; }

bool same_layout(const OvlxImage& a, const OvlxImage& b) {
    return a.pixelFormat == b.pixelFormat && a.width == b.width && a.height == b.height;
}

bool check_levels(md& record, int depth) {
    for (std::size_t cn = 0; cn < 4; ++cn) {
        // A reference, so that a filled-in level reaches the caller's record, even when a later
        // check refuses it.
        std::int32_t& white = record.whitelevel[cn];
        const std::int32_t black = record.blacklevel[cn];
        // At depth 10, levels of 0 and 0 give white 1023, while black 1023 with white 0 is still
        // refused below.
        if (white <= black) white = (1 << depth) - 1;
        if (black < 0) return refuse("0 <= md->blacklevel[cn]");
        if (black >= white) return refuse("md->blacklevel[cn] < md->whitelevel[cn]");
        if (white > std::numeric_limits<std::int16_t>::max()) return refuse("md->whitelevel[cn] <= SHRT_MAX");
    }
    return true;
}

bool check_frames(const md& record) {
    const OvlxImage& first = record.input[0];
    if (std::min(first.width, first.height) < kSmallestSide) return refuse("512 <= md->input[0].width and height");
    // The first frame is compared with itself too, so that its plane and pitch are checked like
    // the others.
    for (int i = 0; i < record.count; ++i) {
        const OvlxImage& frame = record.input[static_cast<std::size_t>(i)];
        if (!same_layout(frame, first)) return refuse("all inputs have one size and format");
        if (frame.planes[0] == nullptr) return refuse("md->input[i].planes[0]");
        // Pitches are in bytes and a sample takes two, so 4000 samples need 8000 bytes; an even
        // pitch starts each row on a whole sample.
        if (frame.pitches[0] < 2 * frame.width || frame.pitches[0] % 2 != 0)
            return refuse("2 * width <= md->input[i].pitches[0]");
        for (int j = 0; j < i; ++j)
            if (record.input[static_cast<std::size_t>(j)].planes[0] == frame.planes[0])
                return refuse("inputs do not share memory");
    }
    return true;
}

bool check_lens_shading(const md& record) {
    const OvlxImage& table = record.lsctable;
    // A table under 3 points either way is no error: it counts as no shading.
    if (!has_lens_shading(record)) return true;
    // A frame 4000 wide allows 1000 columns of gains, one for every two Bayer cells.
    if (table.width > record.input[0].width / 4 || table.height > record.input[0].height / 4)
        return refuse("md->lsctable is coarser than the frames");
    for (int i = 0; i < 4; ++i)
        if (table.planes[i] == nullptr || table.pitches[i] < static_cast<int>(sizeof(float)) * table.width)
            return refuse("md->lsctable.planes[i]");
    return true;
}

} // namespace

bool has_lens_shading(const md& record) {
    return (record.stepmask & kLumfaLensShading) != 0 && record.lsctable.width >= 3 && record.lsctable.height >= 3;
}

bool lumfa_check(md& record) {
    if (record.count <= 0 || record.count > LUMFA_MaxInput)
        return refuse("(0 < md->count) && (md->count <= LUMFA_MaxInput)");
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(record.input[0].pixelFormat, depth, bayer);
    if (depth == 0) {
        printf("unsupported RAW format type %u\n", record.input[0].pixelFormat);
        return false;
    }
    if (depth > 14) return refuse("9 <= depth && depth <= 14");
    // 48 & 47 is 32, so 48 is refused. Zero passes here and fails the range below, which leaves
    // 16, 32 and 64.
    if ((record.tilesize & (record.tilesize - 1)) != 0) return refuse("(md->tilesize & (md->tilesize - 1)) == 0");
    if (record.tilesize < 16 || record.tilesize > 64) return refuse("16 <= md->tilesize && md->tilesize <= 64");
    if (!check_levels(record, depth)) return false;
    if (!positive(record.csvar)) return refuse("FLT_EPSILON < md->csvar");
    if (!std::isfinite(record.bdlarge) || record.bdlarge < 0) return refuse("0 <= md->bdlarge");
    if (!positive(record.ispgain) || !positive(record.sensorgain)) return refuse("0 < md->ispgain and md->sensorgain");
    if (!std::all_of(record.wbbgr.begin(), record.wbbgr.end(), positive)) return refuse("0 < md->wbbgr[cn]");
    return check_frames(record) && check_lens_shading(record);
}

} // namespace nyxe::lumfa
