/*
 * Translates brightness between linear and encoded levels, and makes the gains that undo a typical
 * lens. SelectToneCurve hands out a table built from one of two point lists; light_of_tone goes
 * the other way for the usual curve, through the ready list kLinear. A LensGains object is made
 * for one picture size and fills one row of gains per call. Its constructor works out the columns'
 * places in the grid, so row has just its own place to find before it blends.
 */
#include "vanto/tone_tables.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace nyxe::vanto {

namespace {

// Grid points lie on both edges of the picture, so 17 columns make 16 steps across and 13 rows
// make 12 down.
constexpr int kGridCols = 17;
constexpr int kGridRows = 13;

// What a typical lens takes from the light, over the whole picture.
constexpr float kLensGains[kGridRows][kGridCols] = {
    {2.6928f, 2.3454f, 2.1062f, 1.9207f, 1.7751f, 1.6704f, 1.6027f, 1.5664f, 1.5508f, 1.5711f, 1.6106f, 1.6775f,
     1.7816f, 1.9322f, 2.1206f, 2.3467f, 2.6575f},
    {2.4402f, 2.1507f, 1.9405f, 1.7699f, 1.6407f, 1.5400f, 1.4594f, 1.4099f, 1.3954f, 1.4134f, 1.4649f, 1.5454f,
     1.6479f, 1.7743f, 1.9466f, 2.1591f, 2.4295f},
    {2.2738f, 2.0156f, 1.8105f, 1.6570f, 1.5330f, 1.4148f, 1.3227f, 1.2727f, 1.2562f, 1.2749f, 1.3284f, 1.4189f,
     1.5337f, 1.6664f, 1.8118f, 2.0174f, 2.2850f},
    {2.1455f, 1.8908f, 1.7005f, 1.5522f, 1.4152f, 1.2928f, 1.2055f, 1.1578f, 1.1407f, 1.1584f, 1.2115f, 1.2950f,
     1.4153f, 1.5663f, 1.7091f, 1.8925f, 2.1519f},
    {2.0565f, 1.8129f, 1.6317f, 1.4766f, 1.3304f, 1.2130f, 1.1299f, 1.0810f, 1.0639f, 1.0802f, 1.1322f, 1.2140f,
     1.3255f, 1.4864f, 1.6378f, 1.8102f, 2.0678f},
    {2.0117f, 1.7743f, 1.5988f, 1.4358f, 1.2856f, 1.1703f, 1.0886f, 1.0433f, 1.0263f, 1.0415f, 1.0886f, 1.1683f,
     1.2799f, 1.4321f, 1.5993f, 1.7761f, 2.0138f},
    {1.9958f, 1.7562f, 1.5822f, 1.4172f, 1.2688f, 1.1549f, 1.0719f, 1.0280f, 1.0116f, 1.0257f, 1.0731f, 1.1525f,
     1.2661f, 1.4200f, 1.5889f, 1.7654f, 2.0038f},
    {2.0117f, 1.7712f, 1.5959f, 1.4311f, 1.2830f, 1.1694f, 1.0881f, 1.0439f, 1.0259f, 1.0410f, 1.0867f, 1.1670f,
     1.2805f, 1.4335f, 1.5995f, 1.7746f, 2.0133f},
    {2.0837f, 1.8320f, 1.6504f, 1.4917f, 1.3450f, 1.2282f, 1.1460f, 1.0974f, 1.0811f, 1.0951f, 1.1441f, 1.2246f,
     1.3420f, 1.4948f, 1.6530f, 1.8339f, 2.0858f},
    {2.1965f, 1.9359f, 1.7373f, 1.5865f, 1.4479f, 1.3246f, 1.2375f, 1.1866f, 1.1682f, 1.1836f, 1.2344f, 1.3202f,
     1.4421f, 1.5875f, 1.7340f, 1.9299f, 2.1901f},
    {2.3211f, 2.0580f, 1.8468f, 1.6883f, 1.5621f, 1.4422f, 1.3523f, 1.2987f, 1.2822f, 1.2956f, 1.3501f, 1.4373f,
     1.5567f, 1.6861f, 1.8397f, 2.0487f, 2.3152f},
    {2.5016f, 2.2117f, 1.9961f, 1.8158f, 1.6860f, 1.5811f, 1.4988f, 1.4469f, 1.4313f, 1.4448f, 1.4960f, 1.5780f,
     1.6826f, 1.8171f, 1.9904f, 2.2024f, 2.4728f},
    {2.7916f, 2.4495f, 2.2074f, 2.0112f, 1.8533f, 1.7428f, 1.6751f, 1.6273f, 1.6172f, 1.6299f, 1.6727f, 1.7416f,
     1.8523f, 2.0116f, 2.2027f, 2.4298f, 2.7258f},
};
// The smallest number of the grid, in its middle. Dividing by it makes 1.0 the least gain, so it
// has to follow when the grid changes.
constexpr float kLeastLensGain = 1.0116f;

// 12-bit linear levels by 8-bit encoded ones: the way back from kCurve.
constexpr std::array<std::uint16_t, 256> kLinear = {
    0,    4,    7,    11,   14,   18,   21,   25,   28,   32,   35,   39,   42,   46,   49,   52,   56,   59,   62,
    65,   69,   72,   75,   78,   82,   85,   88,   91,   95,   98,   102,  105,  109,  113,  116,  120,  124,  127,
    131,  133,  136,  140,  143,  146,  149,  153,  156,  160,  163,  167,  171,  175,  179,  183,  187,  191,  195,
    200,  204,  209,  214,  218,  223,  227,  232,  237,  242,  247,  251,  256,  261,  265,  269,  273,  277,  282,
    286,  290,  295,  299,  303,  308,  313,  317,  322,  326,  331,  335,  340,  345,  350,  355,  359,  364,  369,
    374,  379,  385,  390,  395,  400,  405,  410,  415,  421,  427,  432,  438,  443,  450,  455,  462,  467,  474,
    479,  486,  492,  499,  506,  513,  518,  524,  530,  536,  543,  550,  555,  562,  568,  575,  582,  590,  596,
    603,  611,  618,  626,  634,  641,  647,  654,  662,  668,  675,  683,  690,  698,  706,  712,  720,  727,  735,
    743,  752,  760,  770,  779,  788,  799,  808,  819,  830,  840,  851,  863,  874,  886,  898,  907,  919,  930,
    942,  952,  964,  976,  988,  1000, 1012, 1026, 1040, 1055, 1071, 1087, 1103, 1119, 1136, 1154, 1168, 1184, 1199,
    1215, 1231, 1247, 1264, 1283, 1299, 1316, 1335, 1352, 1371, 1391, 1410, 1427, 1444, 1463, 1482, 1499, 1519, 1539,
    1563, 1587, 1612, 1639, 1667, 1691, 1716, 1743, 1767, 1795, 1819, 1844, 1871, 1895, 1923, 1963, 2003, 2044, 2075,
    2100, 2127, 2151, 2179, 2243, 2307, 2348, 2391, 2435, 2476, 2519, 2563, 2604, 2647, 2691, 2755, 2819, 2883, 2947,
    3011, 3075, 3139, 3203, 3267, 3331, 3395, 3460, 3566,
};

// From 10-bit linear levels to encoded ones on a 14-bit scale.
constexpr CurvePoint kCurve[] = {{0, 0},       {1, 71},      {2, 143},      {4, 286},     {8, 576},
                                 {16, 1185},   {32, 2368},   {64, 4416},    {100, 6408},  {200, 10130},
                                 {300, 12103}, {400, 13475}, {500, 14398},  {600, 15056}, {700, 15600},
                                 {800, 16000}, {900, 16320}, {1000, 16328}, {1023, 16328}};
// Up to level 32 this lies above kCurve (2496 against 2368 there), from 64 to 900 below it (15360
// against 16000 at 800), and both end flat at 16328.
constexpr CurvePoint kSofterCurve[] = {{0, 0},       {1, 75},      {2, 151},      {4, 302},     {8, 608},
                                       {16, 1249},   {32, 2496},   {64, 4352},    {100, 5928},  {200, 9042},
                                       {300, 11103}, {400, 12579}, {500, 13502},  {600, 14096}, {700, 14696},
                                       {800, 15360}, {900, 16080}, {1000, 16328}, {1023, 16328}};

} // namespace

const ToneTable& SelectToneCurve(std::uint32_t tone_mode) {
    constexpr std::uint32_t kSofter = 257;
    // Both tables are built on the first call, whichever mode it asks for, and last until the
    // program ends, so callers may keep the reference.
    static const ToneTable curve = make_table(MonotoneCurve(kCurve), 1024);
    static const ToneTable softer = make_table(MonotoneCurve(kSofterCurve), 1024);
    return tone_mode == kSofter ? softer : curve;
}

// kLinear has one entry for four encoded levels, and the remainder blends between neighbours: tone
// 5 lies a quarter of the way from entry 1 to entry 2, which gives 4 + 3 / 4 = 4.75. Tones outside
// 0..1023 count as the nearest end.
float light_of_tone(int tone) {
    const int code = std::clamp(tone, 0, 1023);
    const auto at = static_cast<std::size_t>(code / 4);
    // The last entry has no neighbour and takes its own place, so 1020 to 1023 give 3566.
    const float next = kLinear[std::min(at + 1, kLinear.size() - 1)];
    return kLinear[at] + (next - kLinear[at]) * static_cast<float>(code % 4) / 4;
}

LensGains::LensGains(int width, int height) : height_(height) {
    for (int x = 0; x < width; ++x) columns_.emplace_back(place(x, width, kGridCols));
}

// Finds the grid point before sample i and the share of the way to the next. i has to be below
// size: then first + 1 is still a grid point. For 4096 columns, x = 4095 gives 15.996, which is
// point 15 and a share of 0.996.
LensGains::Place LensGains::place(int i, int size, int points) {
    const float position = static_cast<float>(i * (points - 1)) / static_cast<float>(size);
    const int first = static_cast<int>(position);
    return {first, position - static_cast<float>(first)};
}

void LensGains::row(int y, float* out) const {
    const Place at = place(y, height_, kGridRows);
    std::array<float, kGridCols> gains;
    // Blending downwards first, once for 17 columns, leaves a single blend for each sample. In a
    // picture of 1200 rows, y = 50 lies halfway between the first two grid rows, so the left edge
    // gets (2.6928 + 2.4402) / 2 / 1.0116, about 2.54.
    for (std::size_t i = 0; i < gains.size(); ++i) {
        const float upper = kLensGains[at.first][i];
        gains[i] = (upper + (kLensGains[at.first + 1][i] - upper) * at.share) / kLeastLensGain;
    }
    for (const Place& column : columns_) {
        const float* gain = gains.data() + column.first;
        *out++ = gain[0] + (gain[1] - gain[0]) * column.share;
    }
}

} // namespace nyxe::vanto
