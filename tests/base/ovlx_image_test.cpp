/*
 * Tests the layout, copying and allocation of images held in up to three planes of bytes, each
 * with its own pitch and number of rows. calcOvlxPlaneLayout only computes pitches and rows, so a
 * plain OvlxImage serves there. The copying tests need samples and use Image, which creates an
 * image and releases it when it goes out of scope. Failures are checked by result code and, for
 * allocation, by the count of live blocks.
 */
#include "base/ovlx_image.h"

#include <cstring>

#include <gtest/gtest.h>

#include "ostrel/ostrel_test.h"

using namespace nyxe;

namespace {

struct Image {
    Image(int width, int height, std::uint32_t format) {
        EXPECT_EQ(createOvlxImage(&image, width, height, format, nullptr), 0);
    }
    ~Image() { releaseOvlxImage(&image, nullptr); }

    // Numbers the bytes of every plane, so that each tells where it came from.
    void number(std::uint32_t rows[3]) {
        for (int plane = 0; plane < 3; ++plane)
            for (std::uint32_t y = 0; y < rows[plane]; ++y)
                for (int x = 0; x < image->pitches[plane]; ++x)
                    at(plane, x, static_cast<int>(y)) = static_cast<std::uint8_t>(plane * 100 + 10 * y + x);
    }
    std::uint8_t& at(int plane, int x, int y) { return image->planes[plane][y * image->pitches[plane] + x]; }

    OvlxImage* image = nullptr;
};

} // namespace

TEST(OvlxImage, LayoutOfEveryFamily) {
    // The odd size shows the rounding: 101 pixels of three bytes take 303 bytes, padded to a
    // multiple of four, 304. Halved heights round down, 51 to 25, and planes that a format lacks
    // get zeros.
    const struct {
        std::uint32_t format;
        int pitches[3];
        std::uint32_t rows[3];
    } cases[] = {
        {0x201, {304, 0, 0}, {51, 0, 0}},       {0x302, {404, 0, 0}, {51, 0, 0}},
        {0x508, {204, 0, 0}, {51, 0, 0}},       {0x601, {104, 52, 52}, {51, 25, 25}},
        {0x606, {104, 104, 104}, {51, 25, 25}}, {0x603, {104, 52, 52}, {51, 51, 51}},
        {0x604, {104, 104, 104}, {51, 51, 51}}, {0x701, {104, 0, 0}, {51, 0, 0}},
        {0x801, {104, 104, 0}, {51, 25, 0}},    {0x803, {104, 104, 0}, {51, 51, 0}},
        {0xD13, {204, 0, 0}, {51, 0, 0}},       {0xE01, {608, 0, 0}, {51, 0, 0}},
    };
    for (const auto& expected : cases) {
        OvlxImage image;
        std::uint32_t rows[3];
        ASSERT_EQ(calcOvlxPlaneLayout(&image, 101, 51, expected.format, rows), 0);
        for (int plane = 0; plane < 3; ++plane) {
            EXPECT_EQ(image.pitches[plane], expected.pitches[plane]) << std::hex << expected.format;
            EXPECT_EQ(rows[plane], expected.rows[plane]) << std::hex << expected.format;
        }
    }
    OvlxImage image;
    std::uint32_t rows[3];
    EXPECT_EQ(calcOvlxPlaneLayout(&image, 8, 8, 0x204, rows), kUnsupportedFormat);
    EXPECT_EQ(calcOvlxPlaneLayout(nullptr, 8, 8, 0x701, rows), KEL_NYXE_ERR_INVALID_PARAM);
}

TEST(OvlxImage, CopiesRectanglesOfAllPlanes) {
    Image from(16, 20, 0x801);
    Image to(16, 20, 0x801);
    std::uint32_t rows[3] = {20, 10, 0};
    from.number(rows);
    // Clears both planes in one go, 16 * 20 + 16 * 10 bytes, which relies on the second plane
    // following the first directly.
    std::memset(to.image->planes[0], 0, 16 * 30);
    const __tag_rect source = {4, 6, 14, 16};
    const __tag_rect target = {0, 0, 10, 10};
    ASSERT_EQ(copyOvlxImageRect(to.image, &target, from.image, &source), 0);
    EXPECT_EQ(to.at(0, 0, 0), from.at(0, 4, 6));
    EXPECT_EQ(to.at(0, 9, 9), from.at(0, 13, 15));
    EXPECT_EQ(to.at(0, 10, 9), 0);
    // The second plane has half the rows but as many bytes in each, so the source's top 6 becomes
    // 3 while its left stays 4. Ten rows become five, which leaves row 5 at zero.
    EXPECT_EQ(to.at(1, 0, 0), from.at(1, 4, 3));
    EXPECT_EQ(to.at(1, 9, 4), from.at(1, 13, 7));
    EXPECT_EQ(to.at(1, 0, 5), 0);
}

TEST(OvlxImage, RefusesWhatDoesNotFit) {
    Image image(16, 20, 0xD13);
    Image gray(16, 20, 0x701);
    Image colour(16, 20, 0x201);
    const __tag_rect whole = {0, 0, 16, 20};
    // In turn: starts left of the image, is narrower than the other rectangle, ends beyond the
    // right edge, ends below the bottom, has left and right swapped.
    const __tag_rect cases[] = {{-1, 0, 15, 20}, {0, 0, 14, 20}, {4, 0, 20, 20}, {0, 4, 16, 24}, {16, 0, 0, 20}};
    for (const __tag_rect& rect : cases) {
        EXPECT_EQ(copyOvlxImageRect(image.image, &rect, image.image, &whole), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(copyOvlxImageRect(image.image, &whole, image.image, &rect), KEL_NYXE_ERR_INVALID_PARAM);
    }
    EXPECT_EQ(copyOvlxImage(image.image, gray.image), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(copyOvlxImage(image.image, nullptr), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(copyOvlxImage(colour.image, colour.image), kUnsupportedFormat);
}

TEST(OvlxImage, KeepsNothingWhenMemoryRunsOut) {
    const long before = platform::live_memory_blocks();
    // When the second allocation fails, the first has already succeeded and must be released
    // before the call returns.
    for (int call = 1; call <= 2; ++call) {
        platform::memory_fault().arm(call);
        OvlxImage* image = nullptr;
        EXPECT_EQ(createOvlxImage(&image, 64, 64, 0x801, nullptr), KEL_NYXE_ERR_NO_MEMORY);
        EXPECT_EQ(image, nullptr);
        EXPECT_EQ(platform::live_memory_blocks(), before);
    }
}
