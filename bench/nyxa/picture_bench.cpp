// How good the pictures are: a table over many simulated captures, judged against the truth. Look at its worst rows,
// not at the mean.
//     picture_bench [FILTER] [--out FOLDER] [--photos FOLDER] [--size WxH] [--camera-state N] [--seed N] [--plain]
// FILTER picks rows by a part of their name. --out also writes the pictures, and beside each its place of the worst
// light, enlarged. Every photo of --photos becomes a scene. --seed N is added to the seed of every row.
//
// What the columns tell; more is better unless something else is said:
//     gain, dark   dB of noise less than in the single frame, everywhere and in the darkest third
//     detail       the share of the finest detail that is kept
//     worse        how much of the picture is further off than the single frame; less is better
//     hue          error of colours, in stops; less is better
//     code, lift   the median brightness as a display shows it, and in stops beside the truth: neither good nor bad
//     rims         noise beside bright edges; less is better
//     white        what clips in every frame, 255 for white
//     least        lights beside the brightest things that don't clip: less than 100 % when they come out darker
//     dull         how much of the lights is dark; less is better
//     ghosts       how much of the picture shows lights where there are none; less is better
//     dotted       how much of what is bright shows a grid of single samples; less is better
//     steady       how much brighter what stands still is than in the row "still" of the scene, which must run, too
//     result       of the library
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "night_shot/options.h"
#include "night_shot/render.h"
#include "night_shot/shot.h"
#include "simulator/lights.h"
#include "simulator/measure.h"
#include "simulator/steady.h"

namespace nyxe::sim {
namespace {

struct Row {
    std::string name;
    std::string scene; // a drawn one or the path of a photo
    float light = 0;   // in stops
    std::vector<float> ev = {-4, -2, 0, 0, 0, 0, 0};
    float gain = 16;
    bool moving = false;
    std::uint32_t seed = 1;
    float shake = 6;
    float passing = 0; // the share of the picture that people who pass cover
    float sway = 0;    // how far everything swings, in pixels
    float blur = 0;    // within a frame, in pixels
    float step = 0;    // forward, in percent
    float rolling = 0; // while the rows are read, in pixels
    std::array<float, 4> black = {64, 64, 64, 64};
};

const std::vector<float> kUsual = {-4, -2, 0, 0, 0, 0, 0};
const std::vector<float> kFar = {-4, 0, 0, 0, 0};
const std::vector<float> kNear = {-2, 0, 0, 0, 0};

std::vector<Row> drawn_scenes() {
    std::vector<Row> rows;
    for (std::uint32_t seed = 21; seed <= 30; ++seed)
        rows.push_back({"street moving " + std::to_string(seed), "street", 0, kUsual, 16, true, seed});
    rows.push_back({"street moving shaken", "street", 0, kUsual, 16, true, 11, 25});
    rows.push_back({"street moving -4/0", "street", 0, kFar, 16, true, 23});
    rows.push_back({"street moving -4/0 dark", "street", -1, kFar, 40, true, 24});
    rows.push_back({"street moving -2/0", "street", 0, kNear, 16, true, 25});
    rows.push_back({"street moving gain 1", "street", 0, kUsual, 1, true, 26});
    rows.push_back({"street moving gain 40", "street", -1, kUsual, 40, true, 27});
    rows.push_back({"street bright", "street", 2, kUsual, 4, false, 4});
    rows.push_back({"street bright -4/0", "street", 2, kFar, 4, false, 5});
    rows.push_back({"street", "street", 0, kUsual, 16, false, 6});
    rows.push_back({"street dim", "street", -2, kUsual, 16, false, 7});
    rows.push_back({"street dim gain 40", "street", -3, kUsual, 40, false, 8});
    rows.push_back({"street -2/0", "street", 0, kNear, 8, false, 9});
    rows.push_back({"room", "room", 0, kUsual, 16, false, 10});
    rows.push_back({"room -4/0", "room", 0, kFar, 16, false, 11});
    rows.push_back({"room -2/0", "room", 0, kNear, 16, false, 12});
    rows.push_back({"room gain 40", "room", -1, kUsual, 40, false, 13});
    rows.push_back({"room gain 1", "room", 1, kUsual, 1, false, 14});
    rows.push_back({"room moving", "room", 0, kUsual, 16, true, 15});
    rows.push_back({"portrait", "portrait", 0, kUsual, 16, false, 16});
    rows.push_back({"portrait -2/0", "portrait", 0, kNear, 16, false, 17});
    rows.push_back({"portrait gain 40", "portrait", -1, kUsual, 40, false, 18});
    return rows;
}

// The same few scenes with more or less that moves, blurred by the hand, and from other sensors.
void add_changes(std::vector<Row>& rows) {
    struct Scene {
        const char* name;
        float light, gain;
    };
    std::uint32_t seed = 100;
    for (const Scene scene : {Scene{"street", 0, 16}, {"room", 0, 8}, {"dusk", 0, 32}, {"portrait", -1, 64}}) {
        const std::string name = scene.name;
        const Row still = {name + " still", name, scene.light, kUsual, scene.gain, false, ++seed};
        rows.push_back(still);
        const auto add = [&](const std::string& change, auto&& set) {
            Row row = still; // the same hand and noise
            row.name = name + " " + change;
            set(row);
            rows.push_back(row);
        };
        for (const int percent : {3, 6, 10, 18, 30})
            add("passing " + std::to_string(percent) + " %",
                [&](Row& row) { row.passing = static_cast<float>(percent) / 100; });
        for (const float pixels : {3.0f, 6.0f})
            add("sway " + std::to_string(static_cast<int>(pixels)), [&](Row& row) { row.sway = pixels; });
        add("blur 10", [&](Row& row) { row.blur = 10; });
        add("stepping, rolling", [&](Row& row) { row.step = 2, row.rolling = 4; });
        add("black 60", [&](Row& row) { row.black = {60, 60, 60, 60}; });
        add("black 64 65 66 63", [&](Row& row) { row.black = {64, 65, 66, 63}; });
        add("black 130", [&](Row& row) { row.black = {130, 130, 130, 130}; });
    }
}

void add_photos(const std::string& folder, std::vector<Row>& rows) {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) paths.push_back(entry.path().string());
    std::sort(paths.begin(), paths.end());
    std::uint32_t seed = 40;
    for (const std::string& path : paths) {
        const std::string name = std::filesystem::path(path).stem().string();
        rows.push_back({name + " moving", path, 0, kUsual, 16, true, ++seed});
        rows.push_back({name + " dim", path, -2.5f, kNear, 16, false, ++seed});
    }
}

Scene make_scene(const Row& row, cv::Size size) {
    const std::optional<Scene> drawn = drawn_scene(row.scene, size.width, size.height);
    Scene scene = drawn ? *drawn : photo_scene(cv::imread(row.scene), size.width, size.height);
    if (row.moving) scene.movers = {walking_figure(scene), moving_lamp(scene)};
    if (row.passing > 0) scene.movers = passers_by(scene, row.passing);
    scene.sway = row.sway;
    return scene.dimmed(std::exp2(row.light));
}

// How much brighter what stands still is than in the row of the scene in which everything does.
std::string steadiness(const Row& row, const Brightness& brightness) {
    static Brightness still;
    static std::string still_name;
    if (row.name == row.scene + " still") still = brightness, still_name = row.name;
    if (!row.name.starts_with(row.scene + ' ') || still_name != row.scene + " still") return "-";
    char text[16];
    std::snprintf(text, sizeof text, "%+.1f%%", 100 * brighter(brightness, still));
    return text;
}

// The median brightness as a display shows it.
int middle_code(const cv::Mat& picture) {
    cv::Mat gray;
    cv::cvtColor(picture, gray, cv::COLOR_BGR2GRAY);
    cv::Mat flat = gray.reshape(1, 1).clone();
    std::nth_element(flat.begin<std::uint8_t>(), flat.begin<std::uint8_t>() + static_cast<int>(flat.total()) / 2,
                     flat.end<std::uint8_t>());
    return flat.at<std::uint8_t>(static_cast<int>(flat.total()) / 2);
}

void print_row(const Row& row, cv::Size size, const tools::Options& options, const std::string& out) {
    CaptureSettings settings;
    settings.exposures.clear();
    for (const float ev : row.ev) settings.exposures.push_back({ev});
    settings.sensor_gain = row.gain;
    settings.seed = row.seed;
    settings.shake = row.shake;
    settings.blur = row.blur;
    settings.step = row.step / 100;
    settings.rolling = row.rolling;
    settings.black_levels = row.black;
    const SimulatedCapture capture = simulate(make_scene(row, size), settings);
    SimulatedCapture frames = capture;
    tools::Shot shot = options.through_engine ? tools::shoot_with_engine(frames, options)
                                              : tools::shoot_exported(frames, options.camera_state);
    if (shot.samples.empty() || shot.record.reference < 0) {
        std::printf("%-26s no picture, result %d\n", row.name.c_str(), shot.result);
        return;
    }

    const int reference = shot.record.reference;
    frames = capture; // the run has used them up
    const _tag_RAWImage single = frames.records()[static_cast<std::size_t>(reference)];
    const cv::Mat truth = capture.truth(reference);
    const Picture picture = {{shot.samples.data(), capture.width, capture.height}, 0};
    const PictureScore found = score(picture, sim::picture(single), truth, &shot.rect);
    const LightScore lights = score_lights(picture, capture, reference, &shot.rect);

    const cv::Mat samples(capture.height, capture.width, CV_16UC1, shot.samples.data());
    const cv::Mat developed = tools::develop(samples, capture.depth, capture.bayer, single.awb_gain);
    std::printf(
        "%-26s %5.1f %5.1f %6.2f %6.2f%% %5.2f %5d %5.2f %5.1f%% %6.0f %5.0f%% %7.2f%% %7.3f%% %6.2f%% %7s %6d\n",
        row.name.c_str(), found.gain, found.dark_gain, found.detail, 100 * found.worse, lights.hue,
        middle_code(developed), lights.lift, 100 * lights.rims, 255 * lights.white, 100 * lights.least,
        100 * lights.dull, 100 * lights.ghosts, 100 * lights.dotted, steadiness(row, {picture, truth}).c_str(),
        shot.result);
    std::fflush(stdout);
    if (out.empty()) return;
    std::string file = row.name;
    std::replace(file.begin(), file.end(), ' ', '-');
    std::replace(file.begin(), file.end(), '/', '_');
    cv::imwrite(out + "/" + file + ".png", developed);
    const cv::Rect crop = cv::Rect(lights.worst - cv::Point(100, 100), cv::Size(200, 200)) & cv::Rect({0, 0}, size);
    cv::Mat enlarged;
    cv::resize(developed(crop), enlarged, {}, 2, 2, cv::INTER_NEAREST);
    cv::imwrite(out + "/" + file + "-light.png", enlarged);
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    using namespace nyxe::sim;
    std::string filter, out, photos;
    cv::Size size(1536, 1152);
    nyxe::tools::Options options;
    std::uint32_t seed = 0;
    for (int i = 1; i < count; ++i) {
        const bool more = i + 1 < count;
        if (more && std::strcmp(arguments[i], "--out") == 0)
            out = arguments[++i];
        else if (more && std::strcmp(arguments[i], "--photos") == 0)
            photos = arguments[++i];
        else if (more && std::strcmp(arguments[i], "--size") == 0)
            std::sscanf(arguments[++i], "%dx%d", &size.width, &size.height);
        else if (more && std::strcmp(arguments[i], "--camera-state") == 0)
            options.camera_state = std::atoi(arguments[++i]);
        else if (more && std::strcmp(arguments[i], "--seed") == 0)
            seed = static_cast<std::uint32_t>(std::atoi(arguments[++i]));
        else if (std::strcmp(arguments[i], "--plain") == 0)
            options.through_engine = true; // with the plain methods
        else
            filter = arguments[i];
    }
    if (options.through_engine) options.methods = nyxe::plain_methods(options.camera_state);
    if (!out.empty()) std::filesystem::create_directories(out);
    std::vector<Row> rows = drawn_scenes();
    add_changes(rows);
    if (!photos.empty()) add_photos(photos, rows);
    std::printf("%-26s %5s %5s %6s %7s %5s %5s %5s %6s %6s %6s %8s %8s %7s %7s %6s\n", "", "gain", "dark", "detail",
                "worse", "hue", "code", "lift", "rims", "white", "least", "dull", "ghosts", "dotted", "steady",
                "result");
    for (Row& row : rows) {
        row.seed += seed;
        if (row.name.find(filter) != std::string::npos) print_row(row, size, options, out);
    }
}
