// How steady the brightness is: scenes with more or less that moves, against the same scenes with nothing that does.
//     steady_bench [FILTER] [--photos FOLDER] [--size WxH] [--seed N] [--light STOPS] [--gain G] [--out FOLDER]
// What stands still has to come out alike, whoever passes: in dark clothes, usual ones and bright ones, a few or a
// crowd, with faces reported and without. Each row tells by how much it gets brighter, in percent: all that stands
// still, and its darkest and brightest tenth.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "night_shot/render.h"
#include "night_shot/shot.h"
#include "simulator/capture.h"

namespace nyxe::sim {
namespace {

struct Options {
    std::string filter, photos, out;
    cv::Size size = {1536, 1152};
    std::uint32_t seed = 1;
    float light = 0;
    float gain = 16;
};

struct Passing {
    float share = 0;   // of the picture
    float clothes = 1; // how bright
    bool faces = false;
};

Scene with_people(Scene scene, const Passing& passing) {
    if (passing.share <= 0) return scene;
    scene.movers = passers_by(scene, passing.share);
    for (Mover& mover : scene.movers) {
        const cv::Mat first = mover.draw(0);
        if (passing.faces) {
            constexpr float kMiddle = 4; // of the burst
            const float tall = static_cast<float>(first.rows);
            const cv::Point2f head = mover.position + kMiddle * mover.speed + cv::Point2f(0.19f, 0.03f) * tall;
            const auto x = static_cast<int>(head.x), y = static_cast<int>(head.y), side = static_cast<int>(tall / 8);
            scene.faces.push_back({x, y, x + side, y + side});
        }
        mover.draw = [draw = mover.draw, clothes = passing.clothes](float time) {
            cv::Mat picture = draw(time);
            cv::multiply(picture, cv::Scalar(clothes, clothes, clothes, 1), picture);
            return picture;
        };
    }
    return scene;
}

struct Rendering {
    cv::Mat stops; // how much brighter areas are than the truth; CV_32FC1
    cv::Mat still; // CV_8UC1
    cv::Mat truth;
};

constexpr int kArea = 16;

cv::Mat by_areas(const cv::Mat& samples) {
    cv::Mat areas;
    cv::resize(samples, areas, samples.size() / kArea, 0, 0, cv::INTER_AREA);
    return areas;
}

Rendering render(const Scene& scene, const Options& options, const std::string& name) {
    CaptureSettings settings;
    settings.sensor_gain = options.gain;
    settings.seed = options.seed;
    const SimulatedCapture capture = simulate(scene, settings);
    SimulatedCapture frames = capture;
    tools::Shot shot = tools::shoot_exported(frames);
    if (shot.record.reference < 0) return {};
    cv::Mat picture;
    const cv::Mat samples(capture.height, capture.width, CV_16UC1, shot.samples.data());
    samples.convertTo(picture, CV_32F, 1.0 / ((1 << capture.depth) - 1));
    Rendering result;
    result.truth = by_areas(capture.truth(shot.record.reference));
    cv::Mat ratio = (by_areas(picture) + 1e-4) / (result.truth + 1e-4);
    cv::log(ratio, result.stops);
    result.stops *= 1 / std::log(2.0);
    cv::Mat moving = cv::Mat::zeros(samples.size(), CV_8UC1);
    for (int other = 0; other < static_cast<int>(settings.exposures.size()); ++other)
        moving |= capture.moving(shot.record.reference, other);
    cv::Mat areas = by_areas(moving);
    cv::dilate(areas, areas, cv::Mat::ones(3, 3, CV_8U));
    result.still = areas == 0;
    if (!options.out.empty()) {
        std::string file = name;
        std::replace(file.begin(), file.end(), ' ', '-');
        cv::imwrite(options.out + "/" + file + ".png",
                    tools::develop(samples, capture.depth, capture.bayer, frames.records()[0].awb_gain));
    }
    return result;
}

void compare(const std::string& name, const Rendering& usual, const Rendering& now) {
    struct Area {
        float truth, stops;
    };
    std::vector<Area> areas;
    for (int y = 0; y < now.still.rows; ++y)
        for (int x = 0; x < now.still.cols; ++x)
            if (now.still.at<std::uint8_t>(y, x) != 0)
                areas.push_back({usual.truth.at<float>(y, x), now.stops.at<float>(y, x) - usual.stops.at<float>(y, x)});
    std::sort(areas.begin(), areas.end(), [](const Area& a, const Area& b) { return a.truth < b.truth; });
    const auto mean = [&](double from, double to) {
        const auto count = static_cast<double>(areas.size());
        std::vector<float> part;
        for (auto i = static_cast<std::size_t>(from * count); i < static_cast<std::size_t>(to * count); ++i)
            part.push_back(areas[i].stops);
        if (part.empty()) return 0.0;
        std::nth_element(part.begin(), part.begin() + static_cast<std::ptrdiff_t>(part.size() / 2), part.end());
        return 100 * (std::exp2(part[part.size() / 2]) - 1.0);
    };
    std::printf("%-44s %+6.1f %+6.1f %+6.1f\n", name.c_str(), mean(0, 1), mean(0, 0.1), mean(0.9, 1));
    std::fflush(stdout);
}

void run(const std::string& name, const Scene& scene, const Options& options) {
    const Rendering usual = render(scene, options, name);
    if (usual.stops.empty()) return;
    for (const bool faces : {false, true})
        for (const float clothes : {0.25f, 1.0f, 4.0f})
            for (const int percent : {6, 18, 40}) {
                if (faces && percent != 18) continue;
                char row[80];
                std::snprintf(row, sizeof row, "%s %d %% clothes %g%s", name.c_str(), percent,
                              static_cast<double>(clothes), faces ? " faces" : "");
                const Scene busy = with_people(scene, {static_cast<float>(percent) / 100, clothes, faces});
                const Rendering now = render(busy, options, row);
                if (!now.stops.empty()) compare(row, usual, now);
            }
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    using namespace nyxe::sim;
    Options options;
    for (int i = 1; i < count; ++i) {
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
        else
            options.filter = arguments[i];
    }
    if (!options.out.empty()) std::filesystem::create_directories(options.out);
    const int width = options.size.width, height = options.size.height;
    const auto wanted = [&](const std::string& name) { return name.find(options.filter) != std::string::npos; };
    const auto lit = [&](const Scene& scene) { return scene.dimmed(std::exp2(options.light)); };
    if (wanted("street")) run("street", lit(street_scene(width, height)), options);
    if (wanted("room")) run("room", lit(room_scene(width, height)), options);
    if (wanted("dusk")) run("dusk", lit(dusk_scene(width, height)), options);
    if (wanted("portrait")) run("portrait", lit(portrait_scene(width, height)), options);
    if (options.photos.empty()) return 0;
    std::vector<std::filesystem::path> paths;
    for (const auto& entry : std::filesystem::directory_iterator(options.photos)) paths.push_back(entry.path());
    std::sort(paths.begin(), paths.end());
    for (const auto& path : paths)
        if (wanted(path.stem().string()))
            run(path.stem().string(), lit(photo_scene(cv::imread(path.string()), width, height)), options);
}
