// How the caller's records and the system properties become those of the pipeline.
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include <unistd.h>

#include <gtest/gtest.h>

#include "api/frame_record.h"
#include "api/input_check.h"
#include "api/input_dump.h"
#include "api/settings.h"
#include "base/raw_format.h"
#include "fixture.h"

using namespace nyxe;
using nyxe::test::Property;

// Codes that are not known must leave both depth and order at -1.
TEST(RawFormat, CodesBecomeDepthAndOrder) {
    const struct {
        std::uint32_t code;
        int depth;
        int bayer;
        // A sixteenth of the range for 10, 12 and 14 bits: 1024 / 16 = 64, 4096 / 16 = 256, 16384
        // / 16 = 1024. It is zero for 16 bits.
        std::uint32_t black;
    } cases[] = {{0xD09, 10, 0, 64}, {0xD13, 12, 2, 256}, {0xD44, 14, 3, 1024}, {0xD23, 16, 2, 0},
                 {0xD0F, -1, -1, 0}, {0xD50, -1, -1, 0},  {0x701, -1, -1, 0}};
    for (const auto& expected : cases) {
        int depth = -1;
        int bayer = -1;
        parse_raw_format(expected.code, depth, bayer);
        EXPECT_EQ(depth, expected.depth) << std::hex << expected.code;
        EXPECT_EQ(bayer, expected.bayer) << std::hex << expected.code;
        EXPECT_EQ(default_black_level(expected.code), expected.black) << std::hex << expected.code;
        // The way back is tried only for codes with a black level, which leaves out the unknown
        // ones and 0xD23.
        if (expected.black != 0) {
            EXPECT_EQ(combine_format(depth, bayer), expected.code);
        }
    }
}

// Only the product of width and height matters in the first four checks, so a height of 1 lets the
// width stand for the number of pixels. Each limit still belongs to the smaller size: one pixel
// more moves up a step.
TEST(Settings, WorkingMemoryGrowsWithTheFrame) {
    EXPECT_EQ(get_working_buffer_size(513, 12192768, 1), 260 << 20);
    EXPECT_EQ(get_working_buffer_size(513, 12192769, 1), 400 << 20);
    EXPECT_EQ(get_working_buffer_size(513, 20113920, 1), 400 << 20);
    EXPECT_EQ(get_working_buffer_size(513, 20113921, 1), 500 << 20);
    EXPECT_EQ(get_working_buffer_size(0, 4096, 3072), 0);
    // The property counts in units of 1 << 20 bytes. 4000 * 3000 is 12000000 pixels, which would
    // get 260 of them by the first limit, so 300 can only come from the property.
    const Property smaller("vendor.telvane.nyxe_12Workingbuffer", "300");
    EXPECT_EQ(get_working_buffer_size(513, 4000, 3000), 300 << 20);
}

TEST(Settings, CapturesAreDescribedOnlyWhenTheDebugPropertyHoldsTheCode) {
    // The third value begins with the code but goes on after it: the whole value has to match. If
    // the code is empty in a build, no value may ask for a description.
    for (const char* value : {"", "1", NYXE_DUMP_CODE "0", NYXE_DUMP_CODE}) {
        const Property property("persist.vendor.telvane.nyxe.dumprawinfo", value);
        EXPECT_EQ(dump_requested(), *value != '\0' && std::strcmp(value, NYXE_DUMP_CODE) == 0) << value;
    }
}

// At two bytes a sample, 4000 x 3008 takes 24064000 bytes, exactly 5875 pages of 4096, and loses
// eight rows. 4000 x 3000 takes 5859.375 pages and keeps its rows. 4096 x 3072 keeps them too,
// though it fills 6144 pages.
TEST(Settings, RowsAreDroppedWhenPlanesFillWholePages) {
    EXPECT_EQ(adjusted_height(4000, 3008), 3000);
    EXPECT_EQ(adjusted_height(4000, 3000), 3000);
    EXPECT_EQ(adjusted_height(4096, 3072), 3072);
}

TEST(FrameRecord, TakesGainsAndBlackLevelsByPosition) {
    std::uint16_t samples[4] = {};
    OvlxImage image = {0xD13, 2, 2, {reinterpret_cast<std::uint8_t*>(samples)}, {4}};
    _tag_RAWFrameInfo info{};
    // Each gain differs, so that the record shows which position it came from: 0xD13 has Bayer
    // order 2, for which entries 0, 1 and 2 of awb_gain come from positions 2, 3 and 1.
    std::copy_n(std::array{1.0f, 2.0f, 3.0f, 4.0f}.begin(), 4, info.wbGain);
    // Only this position has a level of its own. The others are zero and get the default for 12
    // bits, 256.
    info.blackLevel[1] = 250;
    info.luxIndex = ~0u; // the pipeline counts with signs
    fill_black_levels(info, image.pixelFormat);
    const _tag_RAWImage record = make_raw_image_record(image, -2, 7, info);
    EXPECT_EQ(record.depth, 12);
    EXPECT_EQ(record.awb_gain[0], 3);
    EXPECT_EQ(record.awb_gain[1], 4);
    EXPECT_EQ(record.awb_gain[2], 2);
    EXPECT_EQ(record.black_level[0], 256u);
    EXPECT_EQ(record.black_level[1], 250u);
    // The info left this gain at zero, which must become a neutral one.
    EXPECT_EQ(record.adrc_gain, 1);
    EXPECT_EQ(record.ev, -2);
    // As a signed number the index given above would be -1; the record has to hold 10000 instead.
    EXPECT_EQ(record.luxIndex, 10000u);
}

TEST(LensShading, EmptyTablesBecomeOnes) {
    _tag_RAWFrameInfo info{};
    // Shading is switched on while the table holds nothing but zeros: gains of zero would make the
    // picture black.
    info.bEnableLSC = 1;
    _tag_KEL_LenshadingTable grid;
    fill_lens_shading(info, grid);
    EXPECT_EQ(grid.table[0][0], 1);
    EXPECT_EQ(grid.table[3][kLensShadingPoints - 1], 1);
    // A single value other than zero is enough for the table to be taken as it is.
    info.lscTable[0][0] = 2;
    fill_lens_shading(info, grid);
    EXPECT_EQ(grid.table[0][0], 2);
}

// The limit of four applies to the boxes as given, before empty ones are dropped. The second has
// no width, so three remain, and the fifth does not move up although it has an area.
TEST(Faces, FirstFourWithAnAreaCount) {
    __tag_rect boxes[7] = {{10, 10, 20, 20}, {5, 5, 5, 9}, {0, 2990, 50, 3008}, {30, 30, 40, 40}, {1, 1, 2, 2}};
    const KEL_NYXE_Faces faces = {7, boxes, 90};
    const faceInfo found = read_faces(&faces, 3008, 3000);
    ASSERT_EQ(found.face_cnt, 3);
    // The third box has become the second face, and its bottom is cut from 3008 to the height of
    // 3000.
    EXPECT_EQ(found.rects[1].bottom, 3000);
    EXPECT_EQ(found.rotation[2], 90);
    const KEL_NYXE_Faces broken = {-1, boxes, 0};
    EXPECT_EQ(read_faces(&broken, 3008, 3000).face_cnt, 0);
    EXPECT_EQ(read_faces(nullptr, 3008, 3000).face_cnt, 0);
}

// The tag stands in word 0 and the overrides begin at word 3, so word 10, the last one given,
// becomes override 7. Override 8 has no word behind it and must say so.
TEST(UserParam, NeedsItsTag) {
    std::int32_t words[11] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    EXPECT_EQ(read_user_param(words).present, 0);
    const std::uint32_t tag = 0xACFA534E;
    // Copied as bytes, since the tag is greater than the largest signed 32-bit number.
    std::memcpy(words, &tag, sizeof tag);
    const user_param overrides = read_user_param(words);
    EXPECT_EQ(overrides.present, 1);
    EXPECT_EQ(overrides.words[0], 3);
    EXPECT_EQ(overrides.words[7], 10);
    EXPECT_EQ(overrides.words[8], user_param::kNoOverride);
    EXPECT_EQ(overrides.words[11], 0);
}

TEST(InputDump, DescribesEveryFrameAndTheLens) {
    auto capture = std::make_unique<InputList>();
    capture->camera_state = 3;
    capture->count = 2;
    for (std::size_t i = 0; i < 2; ++i) {
        InputFrame& frame = capture->frames[i];
        frame.image = {0xD0A, 640, 528, {}, {1280}};
        frame.ev = -2;
        for (int position = 0; position < 4; ++position) frame.info.wbGain[position] = static_cast<float>(position + 1);
        std::fill_n(frame.info.nLscChannelLength, 4, kLensShadingPoints);
    }
    // A length far beyond the table's points: the description must still come out.
    capture->frames[0].info.nLscChannelLength[3] = 1 << 30;
    capture->frames[0].info.totalGain = 12; // the other one came without
    __tag_rect box = {1, 2, 3, 4};
    const KEL_NYXE_Faces faces = {1, &box, 90};
    const DumpRequest request = {*capture, 513, 7, &faces};
    const std::string text = input_info_text(request);
    // Frames are numbered from 0 but EV from 1: EV[1] follows the total gain of 12, which is the
    // first frame's. 3338 is 0xD0A in decimal.
    for (const char* line :
         {"Telvane NyxelarRaw Algorithm\r\n[InputFrameIndex:0]\r\nredGain:2.000000\r\nblueGain:3.000000\r\n",
          "\r\n\r\n[InputFrameIndex:1]\r\n",
          "totalGain:12.000000\r\nsensorGain:0.000000\r\nispGain:0.000000\r\nadrc_gain:0.000000\r\n"
          "EV[1]:-2.000000\r\nbFlashUsed:0\r\nCCM:1.000000, 1.000000, ",
          "camera_mode:513\r\nraw_format:3338\r\nface_cnt:1\r\nleft:1\r\n", "rotation:90\r\n\r\nbEnableLSC:0\r\n",
          "i32LSCHeight:13\r\n =======LSC Table R=======\r\n0.000000, "})
        EXPECT_NE(text.find(line), std::string::npos) << line;

    // The process number keeps test processes that run side by side out of each other's folder.
    const std::string folder = testing::TempDir() + "/nyxe-input-" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::string first = write_input_info(folder, request);
    const std::string second = write_input_info(folder, request);
    // Two captures described in quick succession must not overwrite each other.
    EXPECT_NE(first, second);
    std::stringstream written;
    written << std::ifstream(first, std::ios::binary).rdbuf();
    EXPECT_EQ(written.str(), text);
    std::filesystem::remove_all(folder);
    // A folder that cannot be written to yields an empty path, not an exception.
    EXPECT_EQ(write_input_info("/nonexistent", request), "");
}
