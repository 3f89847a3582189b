// The program as one calls it: what it writes, and what it says when it cannot.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <unistd.h>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include "capture/folder.h"
#include "night_shot/shot.h"
#include "simulator/capture.h"

namespace nyxe::tools {
namespace {

namespace fs = std::filesystem;

// Every test gets a capture of its own on disk. The process number in the folder's name keeps test
// processes that run at the same time apart, and the destructor removes whatever the program
// wrote.
class Program : public testing::Test {
protected:
    Program() : folder_(fs::path(testing::TempDir()) / ("night-shot-" + std::to_string(getpid()))) {
        sim::SimulatedCapture capture = sim::simulate(sim::street_scene(640, 544));
        write_capture(folder_ / "capture", capture);
    }
    ~Program() override { fs::remove_all(folder_); }

    int run(const std::string& arguments) {
        // The shell empties the file of errors at each run, so said() returns the words of the
        // latest run alone. The arguments reach the shell as they are, separated by spaces.
        const std::string command = std::string(NIGHT_SHOT) + " " + arguments + " >/dev/null 2>" + errors().string();
        const int status = std::system(command.c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    fs::path errors() const { return folder_ / "errors"; }
    std::string said() const {
        std::ostringstream text;
        text << std::ifstream(errors()).rdbuf();
        return text.str();
    }

    fs::path folder_;
};

TEST_F(Program, WritesThePictureAndHowItWent) {
    const fs::path out = folder_ / "out";
    ASSERT_EQ(run((folder_ / "capture").string() + " " + out.string() + " --repeat 2"), 0) << said();
    // Two bytes for each sample and nothing between the rows: 696320 bytes.
    EXPECT_EQ(fs::file_size(out / "night-shot.raw"), 2u * 640 * 544);
    EXPECT_GT(fs::file_size(out / "night-shot.png"), 10000u);
    EXPECT_GT(fs::file_size(out / "single-frame.png"), 10000u);
    nlohmann::json result;
    std::ifstream(out / "result.json") >> result;
    EXPECT_EQ(result["ended"], result["result"] == 0 ? "fused" : "merged");
    EXPECT_EQ(result["depth"], 10);
    EXPECT_EQ(result["blackLevel"], 0);
    EXPECT_GE(result["reference"], 2); // one of the brightest exposure
    EXPECT_GT(result["rect"][2], 600);
    EXPECT_GT(result["milliseconds"]["total"], 0);
    EXPECT_GT(result["milliseconds"].size(), 4u);
    EXPECT_GT(result["peakMemoryMiB"], 10);
}

TEST_F(Program, SaysInOneLineWhatIsWrong) {
    // The output folder brings its own leading space, so that the cases can append it directly to
    // the input.
    const std::string capture = (folder_ / "capture").string(), out = std::string(" ").append(folder_ / "out");
    const struct {
        std::string arguments;
        const char* expected;
    } cases[] = {
        {folder_.string() + out, "capture.json: cannot be read"},
        {capture + out + " --merge best", "--merge takes auto, gpu, mf, vanto or lumfa"},
        {capture + out + " --methods good", "--methods takes best or plain"},
        {capture + out + " --only merge", "the library refuses this capture"}, // frames of several exposures
    };
    for (const auto& wrong : cases) {
        EXPECT_EQ(run(wrong.arguments), 1) << wrong.arguments;
        const std::string text = said();
        EXPECT_NE(text.find(wrong.expected), std::string::npos) << text;
        // The first line break must be the last character, so there is exactly one line. An empty
        // text would pass here, since npos equals 0 - 1 in unsigned numbers, but the check above
        // has failed by then.
        EXPECT_EQ(text.find('\n'), text.size() - 1) << text;
    }
    // Holds for all the cases together: a refused call must not leave even an empty output folder
    // behind.
    EXPECT_FALSE(fs::exists(folder_ / "out"));
}

// Cameras often leave room behind each row.
TEST(Engine, LooksAtNothingBetweenRows) {
    sim::CaptureSettings settings;
    settings.exposures = {{-2}, {}, {}};
    const sim::SimulatedCapture tight = sim::simulate(sim::street_scene(640, 528), settings);
    // Everything else, the seed included, stays the same, so the two captures differ in their row
    // length alone and the results can be compared sample by sample, without a tolerance.
    settings.padding = 7;
    const sim::SimulatedCapture padded = sim::simulate(sim::street_scene(640, 528), settings);
    Options options;
    for (const MergeMode mode : {MergeMode::kPlexo, MergeMode::kVanto}) {
        options.merge = mode;
        Capture first = tight, second = padded;
        const Shot expected = shoot_with_engine(first, options);
        // Makes sure that the comparison covers fusion as well, and not just a merged burst.
        ASSERT_EQ(expected.record.ending, Ending::kFused);
        EXPECT_EQ(shoot_with_engine(second, options).samples, expected.samples);
    }
}

} // namespace
} // namespace nyxe::tools
