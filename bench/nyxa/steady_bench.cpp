// How steady the brightness is: scenes with more or less that moves, against the same scenes with nothing that does.
//     steady_bench [FILTER] [--photos FOLDER] [--size WxH] [--seed N] [--light STOPS] [--gain G] [--out FOLDER]
//     [--plain]
// What stands still has to come out alike, whoever passes: in dark clothes, usual ones and bright ones, a few or a
// crowd, with faces reported and without. So does everything in the wind. Each row tells by how much it gets brighter,
// in percent: all that stands still, and its darkest and brightest tenth.
#include <algorithm>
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

#include "night_shot/options.h"
#include "night_shot/render.h"
#include "night_shot/shot.h"
#include "simulator/capture.h"
#include "simulator/steady.h"

namespace nyxe::sim {
namespace {

// Each scene is shot once as it is and then again with wind or with people put in, and every later
// picture is compared with that first one. main reads the options and gives run the wanted scenes,
// already dimmed; run makes the variations and calls shoot for each. shoot simulates the capture,
// has it merged and returns the Brightness of the picture beside its truth, from which brighter
// takes the numbers of a row. Seed and gain stay the same for all shots, so within a scene only
// its content changes.
struct Options {
    std::string filter, photos, out;
    cv::Size size = {1536, 1152};
    std::uint32_t seed = 1;
    float light = 0;
    float gain = 16;
    bool plain = false; // methods
};

struct Passing {
    float share = 0;   // of the picture
    float clothes = 1; // how bright
    bool faces = false;
};

// The scene is taken by value, so the caller's own stays as it was for the next variation. With a
// share of 0 it comes back unchanged, without faces even if they are asked for.
Scene with_people(Scene scene, const Passing& passing) {
    if (passing.share <= 0) return scene;
    scene.movers = passers_by(scene, passing.share);
    for (Mover& mover : scene.movers) {
        const cv::Mat first = mover.draw(0);
        if (passing.faces) {
            // A mover goes on by its speed for each unit of time, so one rectangle, placed where
            // the head is at time 4, has to serve for all frames. A figure 400 rows tall gets a
            // square of 50 pixels, about 76 to the right of its corner and 12 below.
            constexpr float kMiddle = 4; // of the burst
            const float tall = static_cast<float>(first.rows);
            const cv::Point2f head = mover.position + kMiddle * mover.speed + cv::Point2f(0.19f, 0.03f) * tall;
            const auto x = static_cast<int>(head.x), y = static_cast<int>(head.y), side = static_cast<int>(tall / 8);
            scene.faces.push_back({x, y, x + side, y + side});
        }
        // The old function is moved into the new one as a copy of its own; calling mover.draw from
        // inside would call the new one again without end. clothes is copied too, so that nothing
        // refers to passing later.
        mover.draw = [draw = mover.draw, clothes = passing.clothes](float time) {
            cv::Mat picture = draw(time);
            // Only the first three channels are scaled. The fourth is multiplied by 1 and keeps
            // its values, however dark or bright the clothes are.
            cv::multiply(picture, cv::Scalar(clothes, clothes, clothes, 1), picture);
            return picture;
        };
    }
    return scene;
}

// Nothing when there is no picture.
std::optional<Brightness> shoot(const Scene& scene, const Options& options, const std::string& name) {
    CaptureSettings settings;
    settings.sensor_gain = options.gain;
    settings.seed = options.seed;
    const SimulatedCapture capture = simulate(scene, settings);
    // The run gets a copy it may change; capture stays whole for the truth and the dimensions
    // below.
    SimulatedCapture frames = capture;
    tools::Options methods;
    methods.methods = plain_methods(3);
    tools::Shot shot = options.plain ? tools::shoot_with_engine(frames, methods) : tools::shoot_exported(frames);
    // This has to come before anything below, since the reference is the index for which the truth
    // is asked.
    if (shot.samples.empty() || shot.record.reference < 0) {
        std::printf("%-44s no picture, result %d\n", name.c_str(), shot.result);
        return std::nullopt;
    }
    if (!options.out.empty()) {
        // The row's name becomes the file's name, so "street wind 3" is written to
        // street-wind-3.png. Rows need different names, or the later picture replaces the earlier.
        std::string file = name;
        std::replace(file.begin(), file.end(), ' ', '-');
        const cv::Mat samples(capture.height, capture.width, CV_16UC1, shot.samples.data());
        cv::imwrite(options.out + "/" + file + ".png",
                    tools::develop(samples, capture.depth, capture.bayer, frames.records()[0].awb_gain));
    }
    return Brightness({{shot.samples.data(), capture.width, capture.height}, 0}, capture.truth(shot.record.reference));
}

void run(const std::string& name, const Scene& scene, const Options& options) {
    // The unchanged scene is the measure for all rows that follow. Without its picture there is
    // nothing to compare with, and the whole scene is left out; a variation that fails later loses
    // only its own row.
    const std::optional<Brightness> usual = shoot(scene, options, name);
    if (!usual) return;
    const auto compare = [&](const char* row, const Scene& changed) {
        const std::optional<Brightness> now = shoot(changed, options, row);
        if (!now) return;
        // The last two arguments bound the part that is compared, from 0 to 0.1 for the darkest
        // tenth and from 0.9 to 1 for the brightest. A result of 0.05 is printed as +5.0.
        std::printf("%-44s %+6.1f %+6.1f %+6.1f\n", row, 100 * brighter(*now, *usual),
                    100 * brighter(*now, *usual, 0, 0.1), 100 * brighter(*now, *usual, 0.9, 1));
        std::fflush(stdout);
    };
    // Each variation starts from the unchanged scene, so wind and people never add up.
    for (const float sway : {3.0f, 6.0f}) {
        Scene windy = scene;
        windy.sway = sway;
        compare((name + " wind " + std::to_string(static_cast<int>(sway))).c_str(), windy);
    }
    for (const bool faces : {false, true})
        for (const float clothes : {0.25f, 1.0f, 4.0f})
            for (const int percent : {6, 18, 40}) {
                // Faces are tried with the middle crowd only: nine rows without them and three
                // with them. Together with the two of wind and the first shot, a scene takes 15
                // shots.
                if (faces && percent != 18) continue;
                char row[80];
                std::snprintf(row, sizeof row, "%s %d %% clothes %g%s", name.c_str(), percent,
                              static_cast<double>(clothes), faces ? " faces" : "");
                compare(row, with_people(scene, {static_cast<float>(percent) / 100, clothes, faces}));
            }
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    using namespace nyxe::sim;
    Options options;
    for (int i = 1; i < count; ++i) {
        // An option that takes a value counts only when another argument follows. Otherwise it
        // falls through to the last branch and becomes the filter, as any unknown word does; the
        // last one given wins.
        const bool more = i + 1 < count;
        if (more && std::strcmp(arguments[i], "--photos") == 0)
            options.photos = arguments[++i];
        else if (more && std::strcmp(arguments[i], "--out") == 0)
            options.out = arguments[++i];
        else if (more && std::strcmp(arguments[i], "--size") == 0)
            std::sscanf(arguments[++i], "%dx%d", &options.size.width, &options.size.height);
        else if (more && std::strcmp(arguments[i], "--seed") == 0)
            options.seed = static_cast<std::uint32_t>(std::atoi(arguments[++i]));
        else if (more && std::strcmp(arguments[i], "--light") == 0)
            options.light = static_cast<float>(std::atof(arguments[++i]));
        else if (more && std::strcmp(arguments[i], "--gain") == 0)
            options.gain = static_cast<float>(std::atof(arguments[++i]));
        else if (std::strcmp(arguments[i], "--plain") == 0)
            options.plain = true;
        else
            options.filter = arguments[i];
    }
    if (!options.out.empty()) std::filesystem::create_directories(options.out);
    const int width = options.size.width, height = options.size.height;
    // An empty filter is found in every name, so without one all scenes run.
    const auto wanted = [&](const std::string& name) { return name.find(options.filter) != std::string::npos; };
    // The light is in stops: -1 passes a factor of 0.5 to dimmed, 2 a factor of 4.
    const auto lit = [&](const Scene& scene) { return scene.dimmed(std::exp2(options.light)); };
    // The result of drawn_scene is used without a check, so this list may hold only names that it
    // can draw.
    for (const std::string name : {"street", "room", "dusk", "portrait"})
        if (wanted(name)) run(name, lit(*drawn_scene(name, width, height)), options);
    if (options.photos.empty()) return 0;
    std::vector<std::filesystem::path> paths;
    for (const auto& entry : std::filesystem::directory_iterator(options.photos)) paths.push_back(entry.path());
    // A directory is listed in no particular order; sorting keeps the rows of two runs comparable.
    std::sort(paths.begin(), paths.end());
    for (const auto& path : paths)
        if (wanted(path.stem().string()))
            run(path.stem().string(), lit(photo_scene(cv::imread(path.string()), width, height)), options);
}
