/*
 * Checks that a capture written to a folder is read back unchanged, and that a damaged folder is
 * refused with a message naming the file and the key at fault. The fixture supplies a small
 * capture and a temporary folder, which write_capture has to fill before error() can report on
 * anything but a missing file. The last test needs no folder: it parses the JSON example out of a
 * documentation page.
 */
#include "capture/folder.h"

#include <cstring>
#include <fstream>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace nyxe::tools {
namespace {

namespace fs = std::filesystem;

class Folder : public testing::Test {
protected:
    // The process id keeps runs side by side apart. Tests within one process share the name, so
    // the destructor clears the folder after each of them.
    Folder() : path_(fs::path(testing::TempDir()) / ("capture-" + std::to_string(::getpid()))) {}
    ~Folder() override { fs::remove_all(path_); }

    // Reads the folder and gives the text of the CaptureError; exceptions of other types pass
    // through and fail the test.
    std::string error() {
        try {
            read_capture(path_);
        } catch (const CaptureError& problem) {
            return problem.what();
        }
        return "";
    }

    static Capture capture() {
        Capture capture;
        capture.width = 6;
        capture.height = 4;
        capture.pitch = 16;
        capture.depth = 12;
        capture.bayer = ZBP_GBRG;
        capture.faces = {{1, 2, 3, 4}};
        capture.face_rotation = 90;
        for (int i = 0; i < 2; ++i) {
            CapturedFrame frame;
            // Four rows of 16 bytes make 64 bytes, or 32 samples: 6 of the 8 in a row are picture,
            // the other 2 padding.
            frame.samples.assign(32, static_cast<std::uint16_t>(100 + i));
            frame.ev = static_cast<float>(-2 * i);
            frame.info.shutter = 0.1f;
            frame.info.sensorGain = 8;
            frame.info.ispGain = 1.5f;
            frame.info.totalGain = 12;
            frame.info.adrc_gain = 1;
            frame.info.luxIndex = 420;
            // Like 0.1 and 1.1, 1.9 has no exact binary form, so a writer that rounds its decimals
            // too far is found out when the bytes are compared.
            std::fill_n(frame.info.wbGain, 4, 1.9f);
            std::fill_n(frame.info.blackLevel, 4, 256u);
            frame.info.bEnableLSC = 1;
            for (int channel = 0; channel < 4; ++channel) {
                frame.info.nLscChannelLength[channel] = 17 * 13;
                std::fill_n(frame.info.lscTable[channel], 17 * 13, 1.1f + static_cast<float>(channel));
            }
            capture.frames.push_back(frame);
        }
        return capture;
    }

    fs::path path_;
};

TEST_F(Folder, KeepsACapture) {
    const Capture written = capture();
    write_capture(path_, written);
    const Capture read = read_capture(path_);
    EXPECT_EQ(read.pitch, 16);
    EXPECT_EQ(read.depth, 12);
    EXPECT_EQ(read.bayer, ZBP_GBRG);
    EXPECT_EQ(read.face_rotation, 90);
    ASSERT_EQ(read.faces.size(), 1u);
    EXPECT_EQ(read.faces[0].bottom, 4);
    ASSERT_EQ(read.frames.size(), 2u);
    for (std::size_t i = 0; i < 2; ++i) {
        EXPECT_EQ(read.frames[i].samples, written.frames[i].samples);
        EXPECT_EQ(read.frames[i].ev, written.frames[i].ev);
        // Comparing bytes also covers fields not listed here, but a field that is lost shows up
        // only if capture() gave it a value other than the reader's default.
        EXPECT_EQ(std::memcmp(&read.frames[i].info, &written.frames[i].info, sizeof(_tag_RAWFrameInfo)), 0);
    }
}

TEST_F(Folder, NamesTheFileAndTheKeyThatAreWrong) {
    using nlohmann::json;
    struct Case {
        void (*spoil)(json&);
        const char* expected;
    };
    // The numbers follow from capture(): 6 samples of 2 bytes need a pitch of at least 12, a
    // shading table has 17 * 13 = 221 entries, and 5 rows of 16 bytes ask for 80 bytes where the
    // file has 64. The long width is the largest unsigned 64-bit number, which would turn into -1
    // if it were cast to a signed one.
    const Case cases[] = {
        {[](json& root) { root.erase("bayer"); }, "bayer is missing"},
        {[](json& root) { root["depth"] = 11; }, "depth must be 10, 12 or 14"},
        {[](json& root) { root["width"] = "6"; }, "width must be a whole number"},
        {[](json& root) { root["width"] = 18446744073709551615u; }, "width must be a whole number"},
        {[](json& root) { root["pitch"] = 10; }, "pitch must be a whole number from 12"},
        {[](json& root) { root["faces"][0].erase(0); }, "faces[0] must be a list of 4 entries"},
        {[](json& root) { root["lensShading"]["Gb"].erase(0); }, "lensShading.Gb must be a list of 221 entries"},
        {[](json& root) { root["frames"] = json::array(); }, "frames must be a list of 1 to 20 entries"},
        {[](json& root) { root["frames"][1].erase("wbGain"); }, "frames[1].wbGain is missing"},
        {[](json& root) { root["frames"][1]["shutter"] = "long"; }, "frames[1].shutter must be a number"},
        {[](json& root) { root["frames"][0]["file"] = "../frame-00.raw"; },
         "frames[0].file must be the name of a file"},
        {[](json& root) { root["frames"][0]["file"] = "other.raw"; }, "other.raw: cannot be read (frames[0].file)"},
        {[](json& root) { root["height"] = 5; }, "frame-00.raw: has 64 bytes, but width, height and pitch ask for 80"},
    };
    write_capture(path_, capture());
    json good;
    std::ifstream(path_ / "capture.json") >> good;
    for (const Case& wrong : cases) {
        // Starts from the good description again, so that the faults don't add up and hide each
        // other.
        json spoiled = good;
        wrong.spoil(spoiled);
        // The temporary stream closes at the end of the statement, so the text is on disk before
        // error() reads it.
        std::ofstream(path_ / "capture.json") << spoiled;
        const std::string found = error();
        EXPECT_NE(found.find(wrong.expected), std::string::npos) << wrong.expected << " in: " << found;
        EXPECT_NE(found.find(path_.string()), std::string::npos) << found;
    }
    std::ofstream(path_ / "capture.json") << "{\"width\": 6";
    EXPECT_NE(error().find("capture.json: is no JSON"), std::string::npos) << error();
    fs::remove(path_ / "capture.json");
    EXPECT_NE(error().find("capture.json: cannot be read"), std::string::npos) << error();
}

TEST(CapturePage, ShowsAFolderThatCanBeRead) {
    std::ifstream file(NYXE_CAPTURE_PAGE);
    const std::string page(std::istreambuf_iterator<char>(file), {});
    // Skips the 8 characters of the opening fence, its line break included; the text then runs up
    // to the next fence.
    const std::size_t start = page.find("```json\n") + 8;
    const CaptureDescription shown = parse_capture(page.substr(start, page.find("```", start) - start), "the page");
    EXPECT_EQ(shown.capture.frames.size(), 3u);
    EXPECT_EQ(shown.files[0], "short.raw");
}

} // namespace
} // namespace nyxe::tools
