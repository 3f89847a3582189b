/*
 * Shifts the colours of a raw frame by amounts that a coarse 13 by 17 map scales from centre to
 * corner. Both entry points turn three colour amounts into four by place in the Bayer cell and
 * leave the work to add_amounts, which writes into the frame itself. One subtracts from the whole
 * frame, the other adds to the greens where a mask allows it.
 */
#include "nyxa/denoise/purple_fringe.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/raw_filters.h"

namespace nyxe {

namespace {

// How the cast grows from the centre to the corners, 1024 = 1.0.
constexpr std::uint16_t kPositionMap[13][17] = {
    {2427, 2160, 1941, 1829, 1728, 1646, 1580, 1557, 1544, 1566, 1610, 1667, 1771, 1850, 2008, 2260, 2523},
    {2229, 1965, 1814, 1701, 1593, 1509, 1447, 1412, 1399, 1420, 1462, 1541, 1632, 1725, 1862, 2073, 2363},
    {2036, 1851, 1712, 1580, 1474, 1384, 1322, 1289, 1288, 1300, 1336, 1413, 1509, 1631, 1756, 1920, 2176},
    {1912, 1754, 1622, 1489, 1371, 1288, 1239, 1205, 1201, 1214, 1256, 1323, 1415, 1534, 1677, 1818, 2003},
    {1842, 1703, 1562, 1412, 1304, 1227, 1173, 1140, 1133, 1149, 1192, 1257, 1337, 1463, 1607, 1758, 1916},
    {1837, 1676, 1516, 1370, 1268, 1189, 1134, 1108, 1100, 1109, 1153, 1217, 1296, 1416, 1564, 1714, 1900},
    {1801, 1655, 1495, 1350, 1251, 1174, 1122, 1095, 1087, 1103, 1134, 1199, 1278, 1397, 1546, 1699, 1867},
    {1824, 1663, 1507, 1362, 1260, 1186, 1131, 1107, 1095, 1112, 1147, 1210, 1293, 1414, 1565, 1703, 1889},
    {1832, 1688, 1542, 1402, 1293, 1222, 1164, 1135, 1126, 1139, 1181, 1246, 1321, 1442, 1596, 1736, 1914},
    {1901, 1738, 1607, 1465, 1349, 1270, 1218, 1187, 1182, 1196, 1234, 1295, 1391, 1509, 1647, 1793, 1970},
    {1977, 1821, 1671, 1540, 1437, 1353, 1293, 1264, 1254, 1271, 1308, 1377, 1474, 1594, 1717, 1876, 2098},
    {2165, 1918, 1763, 1661, 1548, 1459, 1402, 1365, 1359, 1373, 1422, 1493, 1586, 1681, 1811, 2020, 2274},
    {2459, 2058, 1880, 1750, 1674, 1601, 1537, 1497, 1492, 1505, 1555, 1611, 1684, 1810, 1951, 2210, 2454},
};

cv::Mat position_map(cv::Size cells) {
    // The grid only wraps the table, without a copy. OpenCV wants a pointer that is not const, but
    // resize does no more than read it.
    const cv::Mat grid(13, 17, CV_16UC1, const_cast<std::uint16_t*>(&kPositionMap[0][0]));
    cv::Mat map;
    cv::resize(grid, map, cells, 0, 0, cv::INTER_LINEAR);
    return map;
}

// Adds the amounts, times the position map, to the cells that the mask lets through. An empty mask lets all through.
void add_amounts(cv::Mat& raw, const std::array<int, 4>& amounts, const cv::Mat& mask, int white) {
    // One weight for each Bayer cell, so all four samples of a cell share it. The mask is read by
    // the same indices and must have the same size, half the frame each way.
    const cv::Mat map = position_map({raw.cols / 2, raw.rows / 2});
    // Each task owns the two raw rows of its cell row, so no two write to the same sample.
    parallel_rows(map.rows, raw.cols, [&](int cell_row) {
        const auto* weight = map.ptr<std::uint16_t>(cell_row);
        const auto* inside = mask.empty() ? nullptr : mask.ptr<std::uint8_t>(cell_row);
        for (int i = 0; i < 2; ++i) {
            auto* row = raw.ptr<std::uint16_t>(2 * cell_row + i);
            const int even = amounts[static_cast<std::size_t>(2 * i)];
            const int odd = amounts[static_cast<std::size_t>(2 * i + 1)];
            const auto corrected = [&](int sample, int amount, int x) {
                // Rounded before the sign is applied, so that adding and subtracting go equally
                // far. An amount of 20 becomes 21 at weight 1087 and 49 at 2523.
                const int size = (512 + std::abs(amount) * weight[x]) >> 10;
                // Clamped while still an int: a subtraction that goes below zero would otherwise
                // wrap round to a very bright sample.
                return static_cast<std::uint16_t>(std::clamp(amount < 0 ? sample - size : sample + size, 0, white));
            };
            for (int x = 0; x < map.cols; ++x) {
                if (inside != nullptr && inside[x] == 0) continue;
                if (even != 0) row[2 * x] = corrected(row[2 * x], even, x);
                if (odd != 0) row[2 * x + 1] = corrected(row[2 * x + 1], odd, x);
            }
        }
    });
}

} // namespace

void reduce_purple_param(const _tag_RAWImage& frame, const PurpleAmounts& amounts) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "r_ob=%d,g_ob=%d,b_ob=%d", amounts.red, amounts.green, amounts.blue);
    if (amounts != PurpleAmounts()) {
        // Negated because add_amounts adds: positive amounts in the tuning darken their colour.
        const int subtracted[3] = {-amounts.red, -amounts.green, -amounts.blue};
        cv::Mat raw = as_mat(frame);
        add_amounts(raw, bayer_spread(subtracted, frame.bayer), {}, UINT16_MAX);
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

void reduce_purple_mask(cv::Mat& raw, const cv::Mat& mask, int bayer, int amount) {
    constexpr int kWhite = 16383;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "reduce_purple_mask low image, ob=%d", amount);
    if (amount < 1 || cv::countNonZero(mask) == 0) return;
    // Brought to one mask value per Bayer cell, as add_amounts indexes it.
    const cv::Mat soft = soften_mask(mask, 36, raw.size() / 2);
    const int greens[3] = {0, amount, 0};
    add_amounts(raw, bayer_spread(greens, bayer), soft, kWhite);
}

} // namespace nyxe
