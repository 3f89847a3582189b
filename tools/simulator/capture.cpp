/*
 * Renders a scene into a burst of Bayer frames. For each exposure the constructor draws a pose
 * from the seed and the frame's index, renders the clean light which that pose sees, and passes it
 * to expose to fill the samples. Poses are stored in the order of the frames, so truth,
 * homographies and masks come from the very pose a frame was rendered with. Rendering goes from
 * frame to scene: each pixel is mapped, swayed and spread along the blur path, then light and
 * movers are sampled there.
 */
#include "simulator/capture.h"

#include <algorithm>
#include <cmath>

#include "base/bayer.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "simulator/random.h"
#include "simulator/sensor.h"

namespace nyxe::sim {
namespace {

// Catmull-Rom weights: exact at whole pixels, and close to the truth between them as optics leave no finer detail.
void cubic_weights(float t, float weights[4]) {
    // The weights sum to 1, so flat areas keep their level. At t = 0.5 they are -0.0625, 0.5625,
    // 0.5625 and -0.0625: the negative outer ones can make a sum undershoot beside a bright edge.
    const float t2 = t * t, t3 = t2 * t;
    weights[0] = 0.5f * (-t3 + 2 * t2 - t);
    weights[1] = 0.5f * (3 * t3 - 5 * t2 + 2);
    weights[2] = 0.5f * (-3 * t3 + 4 * t2 + t);
    weights[3] = 0.5f * (t3 - t2);
}

// Holds the whole pixel at the upper left of a place and the weights of the 4 x 4 pixels from one
// before it to two after. floor keeps the fraction in 0..1 for negative places too.
struct Place {
    int x, y;
    float wx[4], wy[4];

    Place(float fx, float fy) : x(static_cast<int>(std::floor(fx))), y(static_cast<int>(std::floor(fy))) {
        cubic_weights(fx - static_cast<float>(x), wx);
        cubic_weights(fy - static_cast<float>(y), wy);
    }
    bool inside(int width, int height) const { return x >= 1 && y >= 1 && x < width - 2 && y < height - 2; }
};

float sample(const cv::Mat& plane, float fx, float fy) {
    // Places outside get the value near the border. With 100 columns the upper bound is 97.99, so
    // the whole pixel is 97 and the last column read is 99. The plane needs at least 4 columns and
    // rows, or the bounds would be reversed.
    const Place place(std::clamp(fx, 1.0f, static_cast<float>(plane.cols) - 2.01f),
                      std::clamp(fy, 1.0f, static_cast<float>(plane.rows) - 2.01f));
    float sum = 0;
    for (int j = 0; j < 4; ++j) {
        const float* row = plane.ptr<float>(place.y - 1 + j) + place.x - 1;
        sum +=
            place.wy[j] * (place.wx[0] * row[0] + place.wx[1] * row[1] + place.wx[2] * row[2] + place.wx[3] * row[3]);
    }
    return std::max(sum, 0.0f);
}

// R, G, B and coverage of a mover's picture; nothing outside it.
cv::Vec4f sample(const cv::Mat& picture, const Place& place) {
    cv::Vec4f sum = {0, 0, 0, 0};
    if (!place.inside(picture.cols, picture.rows)) return sum;
    for (int j = 0; j < 4; ++j) {
        const cv::Vec4f* row = picture.ptr<cv::Vec4f>(place.y - 1 + j) + place.x - 1;
        for (int i = 0; i < 4; ++i) sum += row[i] * (place.wx[i] * place.wy[j]);
    }
    sum[3] = std::clamp(sum[3], 0.0f, 1.0f);
    return sum;
}

cv::Point2f map(const cv::Matx33d& matrix, float x, float y) {
    const cv::Vec3d v = matrix * cv::Vec3d(x, y, 1);
    return {static_cast<float>(v[0] / v[2]), static_cast<float>(v[1] / v[2])};
}

// A hand turns the camera more than it moves it, so that the border of the picture shifts further than its middle.
cv::Matx33d hand_shake(const CaptureSettings& settings, int width, int height, int margin, std::uint64_t place,
                       double zoom) {
    constexpr double kFocalLength = 0.75; // of the width, as most phones' main cameras have it
    constexpr double kMostAtBorder = 1.9; // times the shift of the middle
    float random[4];
    normals(place, normal_table(), random);
    // The border may shift 1.9 times as far as the middle, so the middle is held to a share of the
    // scene's margin, with 4 pixels kept back. The margin must be at least 4, or the clamps below
    // get reversed bounds.
    const double reach = (margin - 4) / kMostAtBorder;
    const double focus = kFocalLength * width;
    // The difference of two independent draws spreads 1.4 times as wide as one, so 0.7 of the
    // setting makes it the typical shift between frames: 6 gives 4.2 for one frame and 5.9 between
    // two.
    const double yaw = std::atan(std::clamp<double>(random[0] * settings.shake * 0.7, -reach, reach) / focus);
    const double pitch = std::atan(std::clamp<double>(random[1] * settings.shake * 0.7, -reach, reach) / focus);
    const double roll = std::clamp(random[2], -2.5f, 2.5f) * settings.turn * 0.7 * CV_PI / 180;
    const auto turned = [](double angle) { return cv::Vec2d(std::cos(angle), std::sin(angle)); };
    const cv::Vec2d x = turned(pitch), y = turned(yaw), z = turned(roll);
    const cv::Matx33d about_x(1, 0, 0, 0, x[0], x[1], 0, -x[1], x[0]);
    const cv::Matx33d about_y(y[0], 0, y[1], 0, 1, 0, -y[1], 0, y[0]);
    const cv::Matx33d about_z(z[0], -z[1], 0, z[1], z[0], 0, 0, 0, 1);
    const auto lens = [&](double length) {
        return cv::Matx33d(length, 0, width / 2.0, 0, length, height / 2.0, 0, 0, 1);
    };
    // Applied from right to left: a pixel of the frame becomes a ray, the ray is turned, and the
    // steady lens puts it in the scene. Zoom narrows the rays: at 1.1 and without turning, a pixel
    // 110 from the middle sees what lies 100 from it, so things look larger.
    return lens(focus) * about_x * about_y * about_z * lens(focus * zoom).inv();
}

// The brightest frame that the hand holds still; the others are blurred.
std::size_t steady_frame(const CaptureSettings& settings) {
    std::vector<std::size_t> bright;
    for (std::size_t i = 0; i < settings.exposures.size(); ++i)
        if (settings.exposures[i].ev > -0.5f) bright.push_back(i);
    // Without a bright frame the result is one past the last index, which matches no frame, so all
    // get blurred. It rests on the settings alone, so the calls for different frames agree.
    return bright.empty() ? settings.exposures.size() : bright[scramble(settings.seed) % bright.size()];
}

// Every frame is blurred by 0.3 to 1 of the settings' blur, each in a direction of its own, and less when its shutter
// closes earlier.
Movement hand_movement(const CaptureSettings& settings, std::size_t frame, std::uint64_t place) {
    const Exposure& exposure = settings.exposures[frame];
    const auto random = [&](int i) { return uniform(place ^ (0xB1u + static_cast<std::uint64_t>(i))); };
    float length = exposure.blur;
    // Blur shrinks with the shutter time: a setting of 8 at ev -2 and isp_gain 1 adds 0.6 to 2
    // pixels. The exposure's own blur is not scaled and reaches the steady frame too.
    if (settings.blur > 0 && frame != steady_frame(settings))
        length += settings.blur * (0.3f + 0.7f * random(0)) * std::exp2(exposure.ev) / exposure.isp_gain;
    const float angle = 6.2832f * random(1), bend = 0.5f * (2 * random(2) - 1);
    const cv::Point2f way = cv::Point2f(std::cos(angle), std::sin(angle)) * length;
    return {way, cv::Point2f(-way.y, way.x) * bend};
}

// The hand goes on while the shutter rolls down the picture.
cv::Point2f rolling_shutter(const CaptureSettings& settings, std::uint64_t place) {
    float random[4];
    // Scrambled once more because hand_shake draws from place itself; otherwise both movements
    // would come from the same numbers.
    normals(scramble(place), normal_table(), random);
    return cv::Point2f(random[0], random[1]) * (0.7f * settings.rolling);
}

// The places along the movement, their mean at 0.
std::vector<cv::Point2f> path(const Movement& movement) {
    if (movement.length() <= 0) return {{0, 0}};
    // Three places for every two pixels of movement keep the streak dense: 10 pixels give 15. Two
    // are the least, as the loop divides by their number less one.
    std::vector<cv::Point2f> places(std::max<std::size_t>(2, static_cast<std::size_t>(movement.length() * 1.5f)));
    cv::Point2f mean;
    for (std::size_t i = 0; i < places.size(); ++i) {
        const float way = static_cast<float>(i) / static_cast<float>(places.size() - 1) - 0.5f;
        places[i] = movement.way * way + movement.bend * (way * way);
        mean += places[i] / static_cast<float>(places.size());
    }
    // The squared term of the bend pulls to one side only. Centring the path keeps a blurred frame
    // in line with its truth, which is rendered without movement.
    for (cv::Point2f& place : places) place -= mean;
    return places;
}

// Leaves and cloth in the wind: every place swings about its own, neighbours nearly alike.
cv::Point2f swung(cv::Point2f at, float sway, int width, float time) {
    const float u = 6.2832f * at.x / static_cast<float>(width), v = 6.2832f * at.y / static_cast<float>(width);
    return at + cv::Point2f(sway * std::sin(1.9f * time + 3 * u + 2 * v),
                            0.4f * sway * std::sin(2.3f * time + 5 * v - 2 * u));
}

// Calls body(x, y, place in the mover's picture) for the pixels that it may cover, as the frame sees them.
template <class Body>
void visit(const Pose& pose, const Mover& mover, float time, const cv::Mat& picture, int width, int height,
           Body&& body) {
    const cv::Point2f corner = mover.position + mover.speed * time;
    const cv::Matx33d from_scene = pose.to_scene.inv();
    const auto w = static_cast<float>(picture.cols), h = static_cast<float>(picture.rows);
    float left = 1e9f, top = 1e9f, right = -1e9f, bottom = -1e9f;
    for (const cv::Point2f edge : {cv::Point2f(0, 0), cv::Point2f(w, 0), cv::Point2f(0, h), cv::Point2f(w, h)}) {
        const cv::Point2f at = map(from_scene, corner.x + edge.x, corner.y + edge.y);
        left = std::min(left, at.x), right = std::max(right, at.x);
        top = std::min(top, at.y), bottom = std::max(bottom, at.y);
    }
    const auto edge = [&](float at, int most) { return std::clamp(static_cast<int>(at), 0, most); };
    // The corners were mapped without the rolling shutter, which shifts rows by up to half of
    // rolling either way, so the box is widened by its whole length.
    const float slack = std::hypot(pose.rolling.x, pose.rolling.y);
    const int x0 = edge(left - slack, width), x1 = edge(right + slack + 1, width);
    const int y0 = edge(top - slack, height), y1 = edge(bottom + slack + 1, height);
    parallel_rows(y1 - y0, x1 - x0, [&](int row) {
        for (int x = x0; x < x1; ++x) {
            const cv::Point2f at = pose.in_scene(static_cast<float>(x), static_cast<float>(y0 + row), height) - corner;
            body(x, y0 + row, at);
        }
    });
}

// Which of R, G and B each position of the Bayer cell sees.
std::array<std::size_t, 4> bayer_colours(int order) {
    constexpr std::size_t kRgb[3] = {0, 1, 2};
    return bayer_spread(kRgb, order);
}

} // namespace

CaptureSettings burst(int count, bool black_subtracted) {
    CaptureSettings settings;
    settings.exposures.assign(static_cast<std::size_t>(count), {});
    settings.depth = 14;
    if (black_subtracted) settings.black_levels = {};
    return settings;
}

cv::Point2f Pose::in_scene(float x, float y, int rows) const {
    // to_scene alone is exact at the middle row: with a rolling of 4 pixels the first row is
    // shifted by -2 and the last by almost 2.
    return map(to_scene, x, y) + rolling * (y / static_cast<float>(rows) - 0.5f);
}

SimulatedCapture::SimulatedCapture(const Scene& scene, const CaptureSettings& settings)
    : scene_(scene), white_balance_(settings.white_balance) {
    // clean reads width, height and bayer from these members, so they must be set before the loop
    // renders its first frame.
    width = scene.width;
    height = scene.height;
    pitch = 2 * (scene.width + settings.padding);
    depth = settings.depth;
    bayer = settings.bayer;
    faces = scene.faces;
    for (std::size_t i = 0; i < settings.exposures.size(); ++i) {
        const Exposure& exposure = settings.exposures[i];
        const std::uint64_t place = scramble((std::uint64_t{settings.seed} << 32) + i);
        const double way = static_cast<double>(i) / std::max(static_cast<double>(settings.exposures.size() - 1), 1.0);
        poses_.push_back({hand_shake(settings, width, height, scene.margin(), place, 1 + settings.step * way),
                          static_cast<float>(i), hand_movement(settings, i, place), rolling_shutter(settings, place)});
        tools::CapturedFrame frame;
        frame.ev = exposure.ev;
        frame.info = frame_info(settings, exposure);
        frame.samples.resize(static_cast<std::size_t>(pitch / 2) * static_cast<std::size_t>(height));
        // The share of the light that reaches the samples: ev -2 with an isp_gain of 2 leaves an
        // eighth.
        const float gain = std::exp2(exposure.ev) / exposure.isp_gain;
        expose(clean(poses_.back(), poses_.back().movement), settings, gain, place,
               {frame.samples.data(), width, height, pitch});
        frames.push_back(std::move(frame));
    }
}

cv::Mat SimulatedCapture::clean(const Pose& pose, const Movement& movement) const {
    cv::Mat out(height, width, CV_32FC1);
    const std::array<std::size_t, 4> colours = bayer_colours(bayer);
    const std::vector<cv::Point2f> places = path(movement);
    const auto margin = static_cast<float>(scene_.margin());
    parallel_rows(height, width, [&](int y) {
        float* row = out.ptr<float>(y);
        for (int x = 0; x < width; ++x) {
            const std::size_t colour = colours[position(x, y)];
            cv::Point2f at = pose.in_scene(static_cast<float>(x), static_cast<float>(y), height);
            if (scene_.sway > 0) at = swung(at, scene_.sway, width, pose.time);
            float sum = 0;
            for (const cv::Point2f place : places)
                sum += sample(scene_.light[colour], at.x + place.x + margin, at.y + place.y + margin);
            // The scene's light is in balanced colours, so a raw sample is lower by its colour's
            // gain: at 1.9 for red, a white of 1 becomes about 0.53.
            row[x] = sum / (static_cast<float>(places.size()) * white_balance_[colour]);
        }
    });
    for (const Mover& mover : scene_.movers) {
        const cv::Mat picture = mover.draw(pose.time);
        visit(pose, mover, pose.time, picture, width, height, [&](int x, int y, cv::Point2f at) {
            cv::Vec4f light = {0, 0, 0, 0};
            for (const cv::Point2f place : places) light += sample(picture, Place(at.x + place.x, at.y + place.y));
            light *= 1 / static_cast<float>(places.size());
            const std::size_t colour = colours[position(x, y)];
            float& value = out.at<float>(y, x);
            // The picture's colours already carry their coverage, so they are added unweighted,
            // and the blur may average both separately. Later movers cover earlier ones; the max
            // removes undershoots of the cubic weights.
            value = std::max(value * (1 - light[3]) + light[static_cast<int>(colour)] / white_balance_[colour], 0.0f);
        });
    }
    return out;
}

cv::Mat SimulatedCapture::moving(int frame, int other) const {
    cv::Mat mask(height, width, CV_8UC1, cv::Scalar(0));
    // Both times are seen through the pose of `frame`, so the mask lies on its pixels and camera
    // movement alone marks nothing.
    for (const float time : {pose(frame).time, pose(other).time})
        for (const Mover& mover : scene_.movers) {
            const cv::Mat picture = mover.draw(time);
            visit(pose(frame), mover, time, picture, width, height, [&](int x, int y, cv::Point2f at) {
                if (sample(picture, Place(at.x, at.y))[3] > 0.002f) mask.at<std::uint8_t>(y, x) = 255;
            });
        }
    return mask;
}

} // namespace nyxe::sim
