// RAW pixel-format codes: a family base for each bit depth, plus the Bayer order.
#pragma once

#include <cstdint>

#include "base/bayer.h"
#include "base/log.h"
#include "nyxe/nyxe.h"

namespace nyxe {

constexpr std::uint32_t kRaw16 = 0xD21; // a code that parses, though the pipeline takes 14 bits at most

// Leaves both outputs alone when the code is not a RAW one.
constexpr void parse_raw_format(std::uint32_t code, std::int32_t& depth, std::int32_t& bayer) {
    constexpr struct {
        std::uint32_t base;
        std::int32_t depth;
    } kFamilies[] = {{KEL_NYXE_RAW10, 10}, {KEL_NYXE_RAW12, 12}, {KEL_NYXE_RAW14, 14}, {kRaw16, 16}};
    for (const auto& family : kFamilies) {
        if (code < family.base || code > family.base + ZBP_BGGR) continue;
        depth = family.depth;
        bayer = static_cast<std::int32_t>(code - family.base);
    }
}

inline std::uint32_t combine_format(std::int32_t depth, std::int32_t bayer) {
    QV_ASSERT(depth == 10 || depth == 12 || depth == 14);
    QV_ASSERT(bayer == ZBP_RGGB || bayer == ZBP_GBRG || bayer == ZBP_GRBG || bayer == ZBP_BGGR);
    const std::uint32_t base = depth == 10 ? KEL_NYXE_RAW10 : depth == 12 ? KEL_NYXE_RAW12 : KEL_NYXE_RAW14;
    return base + static_cast<std::uint32_t>(bayer);
}

// What a frame without a black level of its own gets; 0 for codes of other depths.
constexpr std::uint32_t default_black_level(std::uint32_t code) {
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(code, depth, bayer);
    return depth >= 10 && depth <= 14 ? 1u << (depth - 4) : 0;
}

} // namespace nyxe
