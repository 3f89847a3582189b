// Writes a simulated capture as a folder that night_shot reads.
#include <charconv>
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include <opencv2/imgcodecs.hpp>

#include "capture/folder.h"
#include "simulator/capture.h"

namespace nyxe::sim {
namespace {

// Besides being printed, this text decides which options exist: the parser looks for two spaces,
// the name and one space in it. An option whose line is missing or indented otherwise is refused
// even if the code below reads it. The defaults named here are only words and have to be kept in
// step with the code.
constexpr const char* kUsage = R"(usage: simulate OUT [OPTION VALUE]...
  --photo FILE     a photo as the scene, instead of a drawn one
  --scene NAME     street, room, portrait, dusk (default street)
  --size WxH       default 4096x3072
  --light STOPS    brightens the scene, or dims it (default 0)
  --ev LIST        exposures in stops (default -4,-2,0,0,0,0,0)
  --gain G         sensor gain (default 16)
  --depth BITS     10, 12 or 14 (default 10)
  --bayer N        0 RGGB, 1 GRBG, 2 GBRG, 3 BGGR (default 0)
  --padding N      unused samples after each row (default 0)
  --noise FACTOR   on the variance of the noise (default 1)
  --rows FACTOR    offsets of whole rows, beside the noise of a black sample (default 0)
  --drift LEVELS   how far black typically lies from what is reported, another way in each frame (default 0)
  --flicker SHARE  by how much lamps on the mains brighten some rows and darken others (default 0)
  --shake PIXELS   typical shift between frames (default 6)
  --blur PIXELS    most that the hand moves within a frame; one bright frame stays sharp (default 0)
  --turn DEGREES   typical roll between frames (default 0.05)
  --step PERCENT   the hand steps forward, until it sees all that much larger (default 0)
  --rolling PIXELS how far the hand moves while the rows of a frame are read (default 0)
  --moving 0|1     someone walks by with a lamp (default 1 in the street, else 0)
  --passing SHARE  people who cover that many percent of the picture walk by (default 0)
  --sway PIXELS    how far everything swings in the wind (default 0)
  --black LIST     the sensor's black level, or one for each place of the Bayer cell, in 10-bit units (default 64)
  --truth 0|1      also writes truth-00.raw and so on: each frame as a perfect sensor sees it, without noise, lens
                   falloff or clipping, at the brightest exposure, with black at 0 and white at 4096 (default 0)
  --mode N         camera mode (default 544)
  --seed N         another hand and other noise (default 1)
)";

// Splits the command line into the output folder and pairs of option and value. Values stay text
// until one of the getters asks for them, so a wrong name fails at once but a wrong number only
// when it is read.
class Options {
public:
    // Not explicit, because main() builds the options from a braced list.
    Options(int count, char** arguments) {
        for (int i = 1; i < count; ++i) {
            const std::string option = arguments[i];
            if (!option.starts_with("--")) {
                // Only one argument may stand without a leading "--".
                if (!out.empty()) throw std::runtime_error(kUsage);
                out = option;
            } else if (std::string(kUsage).find("  " + option + " ") == std::string::npos || i + 1 == count) {
                throw std::runtime_error(kUsage);
            } else {
                // Takes the next argument whatever it looks like, so that "--ev -4,-2,0" works
                // although the value begins with a dash. An option given twice keeps its last
                // value.
                values_[option] = arguments[++i];
            }
        }
        if (out.empty()) throw std::runtime_error(kUsage);
    }

    std::string text(const char* option, const char* fallback) const {
        const auto found = values_.find(option);
        return found != values_.end() ? found->second : fallback;
    }
    // The fallback is returned without a check against the range. It shares one type with both
    // limits, which also decides what is accepted: with int, "1.5" is refused.
    template <class Number> Number number(const char* option, Number fallback, Number least, Number most) const {
        const auto found = values_.find(option);
        return found != values_.end() ? parse(option, found->second, least, most) : fallback;
    }
    // Unlike in number(), the fallback is parsed and checked like a given value. "1,,2" fails at
    // its empty item, while a comma at the very end adds nothing.
    std::vector<float> list(const char* option, const char* fallback, float least, float most) const {
        std::istringstream items(text(option, fallback));
        std::vector<float> values;
        for (std::string item; std::getline(items, item, ',');) values.push_back(parse(option, item, least, most));
        return values;
    }
    template <class Number>
    static Number parse(const std::string& option, const std::string& text, Number least, Number most) {
        Number value = {};
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        // The whole text has to be used up, so "16x" fails after its 16. The range is tested in
        // the positive and then negated because "nan" parses as a float and fails every
        // comparison.
        if (error != std::errc() || end != text.data() + text.size() || !(value >= least && value <= most))
            throw std::runtime_error(
                (std::ostringstream() << option << ": " << text << " is not a number from " << least << " to " << most)
                    .str());
        return value;
    }

    std::string out;

private:
    std::map<std::string, std::string> values_;
};

// A photo wins over a drawn scene, and the name given with --scene is then not even checked.
Scene make_scene(const Options& options) {
    const std::string size = options.text("--size", "4096x3072");
    const std::size_t cross = size.find('x');
    if (cross == std::string::npos) throw std::runtime_error("--size takes WxH");
    const int width = Options::parse("--size", size.substr(0, cross), 64, 16384);
    // Everything after the first x has to be one number, so "800x600x2" fails here on "600x2".
    const int height = Options::parse("--size", size.substr(cross + 1), 64, 16384);

    const std::string photo = options.text("--photo", ""), name = options.text("--scene", "street");
    if (!photo.empty()) {
        // IMREAD_COLOR turns gray photos and those with alpha into the three 8-bit channels that
        // photo_scene insists on. A file that can't be read comes back as an empty picture, not as
        // an exception.
        const cv::Mat picture = cv::imread(photo, cv::IMREAD_COLOR);
        if (picture.empty()) throw std::runtime_error(photo + ": cannot be read as a photo");
        return photo_scene(picture, width, height);
    }
    if (const std::optional<Scene> scene = drawn_scene(name, width, height)) return *scene;
    throw std::runtime_error("--scene: there is no " + name);
}

std::array<float, 4> black_levels(const Options& options) {
    const std::vector<float> levels = options.list("--black", "64", 0.0f, 512.0f);
    // One level serves the whole Bayer cell. Two or three are refused below, as they leave open
    // which places they belong to.
    if (levels.size() == 1) return {levels[0], levels[0], levels[0], levels[0]};
    if (levels.size() != 4) throw std::runtime_error("--black takes 1 or 4 levels");
    return {levels[0], levels[1], levels[2], levels[3]};
}

// Most options fall back on what CaptureSettings starts with, so those defaults are changed there
// and not here.
CaptureSettings make_settings(const Options& options) {
    CaptureSettings settings;
    // The list is appended to, so exposures that the settings start with have to go first.
    settings.exposures.clear();
    for (const float ev : options.list("--ev", "-4,-2,0,0,0,0,0", -16.0f, 0.0f)) settings.exposures.push_back({ev});
    // The message spells the limit out and has to change together with the constant.
    if (settings.exposures.empty() || settings.exposures.size() > KEL_NYXE_MAX_FRAMES)
        throw std::runtime_error("--ev takes 1 to 20 exposures");
    settings.sensor_gain = options.number("--gain", settings.sensor_gain, 1.0f, 1000.0f);
    // Clearing the lowest bit rounds odd depths down: 11 becomes 10 and 13 becomes 12.
    settings.depth = options.number("--depth", settings.depth, 10, 14) & ~1;
    settings.bayer = options.number("--bayer", settings.bayer, 0, 3);
    settings.padding = options.number("--padding", settings.padding, 0, 4096);
    settings.noise = options.number("--noise", settings.noise, 0.0f, 100.0f);
    settings.row_noise = options.number("--rows", settings.row_noise, 0.0f, 10.0f);
    settings.black_drift = options.number("--drift", settings.black_drift, 0.0f, 64.0f);
    settings.flicker = options.number("--flicker", settings.flicker, 0.0f, 1.0f);
    settings.shake = options.number("--shake", settings.shake, 0.0f, 40.0f);
    settings.blur = options.number("--blur", settings.blur, 0.0f, 40.0f);
    settings.turn = options.number("--turn", settings.turn, 0.0f, 5.0f);
    // From percent to a share: 5 becomes 0.05.
    settings.step = options.number("--step", 0.0f, 0.0f, 5.0f) / 100;
    settings.rolling = options.number("--rolling", settings.rolling, 0.0f, 20.0f);
    settings.black_levels = black_levels(options);
    // Unsigned limits make the parser read an unsigned number, which lets seeds use all 32 bits.
    settings.seed = options.number("--seed", settings.seed, 0u, 0xFFFFFFFFu);
    return settings;
}

// Writes bare samples without a header, row after row, in the byte order of the machine. The
// folder has to exist already.
void write_truth(const std::string& folder, const SimulatedCapture& capture) {
    for (int i = 0; i < static_cast<int>(capture.frames.size()); ++i) {
        cv::Mat samples;
        // Light of 1 becomes 4096. The conversion rounds and stops at 65535, so lights up to
        // almost 16 times white keep their brightness.
        capture.truth(i).convertTo(samples, CV_16UC1, 4096);
        const std::string path = folder + "/truth-" + (i < 10 ? "0" : "") + std::to_string(i) + ".raw";
        std::ofstream file(path, std::ios::binary);
        // A file that didn't open fails here as well. One write covers all rows because a freshly
        // converted matrix has no gaps between them.
        if (!file.write(samples.ptr<char>(), static_cast<std::streamsize>(samples.total() * samples.elemSize())))
            throw std::runtime_error(path + ": cannot be written");
    }
}

void run(const Options& options) {
    Scene scene = make_scene(options);
    const bool street = options.text("--photo", "").empty() && options.text("--scene", "street") == "street";
    // This replaces the list of movers, so it has to come before the passers-by are appended.
    if (options.number("--moving", street ? 1 : 0, 0, 1)) scene.movers = {walking_figure(scene), moving_lamp(scene)};
    if (const float share = options.number("--passing", 0.0f, 0.0f, 60.0f) / 100; share > 0)
        for (Mover& mover : passers_by(scene, share)) scene.movers.push_back(std::move(mover));
    scene.sway = options.number("--sway", 0.0f, 0.0f, 40.0f);
    // The factor is 2 to the power of the stops: -2 gives 0.25, and 0 leaves the light as it is.
    // It comes after the movers have been added, so the scene is handed over complete.
    scene = scene.dimmed(std::exp2(options.number("--light", 0.0f, -20.0f, 20.0f)));
    SimulatedCapture capture = simulate(scene, make_settings(options));
    capture.camera_mode = options.number("--mode", capture.camera_mode, 1, 100000);
    tools::write_capture(options.out, capture);
    // Comes after write_capture because write_truth only opens files and makes no folder.
    if (options.number("--truth", 0, 0, 1)) write_truth(options.out, capture);
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    try {
        // The options are parsed inside the try block, so a wrong command line also ends as a
        // message and exit code 1.
        nyxe::sim::run({count, arguments});
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "simulate: %s\n", error.what());
        return 1;
    }
}
