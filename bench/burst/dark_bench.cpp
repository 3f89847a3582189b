// How much of a dark scene's faint texture each merge keeps, and how much noise it takes away. Without photos it draws
// the scene.   dark_bench [--light STOPS] [--gain LIST] [--shake LIST] [--seed N] [--width N] [--camera] [--blur LIST]
// [--merge gpu|vanto|mf|lumfa] [--plain] [PHOTO]...
// With --blur, how far the hand moves within a frame, it tells what blur costs instead. "street", "room", "portrait"
// and "dusk" are drawn photos.
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <sstream>
#include <utility>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "burst/every_merge.h"
#include "burst/global_motion.h"
#include "burst/normalise.h"
#include "raw/frame_selection.h"

using namespace nyxe;

namespace {

// Taken when the command line names no photo. scene_of hands the name to sim::drawn_scene before
// it tries to read a file.
constexpr const char* kDrawn = "dusk";
// Added on all four sides when the scene is made: for a width of 1280 the scene is 1600 x 1280 and
// its middle 1280 x 960 is the picture, so a frame moved by the hand still finds scene beyond its
// edge.
constexpr int kRoom = 160; // for the hand, around the frame

// Splits at the commas. Text that is no number counts as 0, so "4,,16" gives 4, 0 and 16, while a
// comma at the end adds nothing. An empty list gives no values, and main's loop over it then makes
// no rounds.
std::vector<float> numbers(const char* list) {
    std::istringstream stream(list);
    std::vector<float> values;
    for (std::string value; std::getline(stream, value, ',');) values.push_back(std::strtof(value.c_str(), nullptr));
    return values;
}

// What is possible: all frames moved by the camera's true motion and averaged.
sim::PictureScore best_possible(const sim::SimulatedCapture& capture, const __tag_rect& area) {
    sim::SimulatedCapture work = capture;
    const std::vector<_tag_RAWImage> frames = work.records();
    // The sum of the samples that landed at each place, and how many frames gave one. Near the
    // edges fewer frames reach a place, so the mean must divide by this count and not by the
    // number of frames.
    cv::Mat sum(capture.height, capture.width, CV_32FC1, cv::Scalar(0));
    cv::Mat count = sum.clone();
    for (std::size_t i = 0; i < frames.size(); ++i) {
        // Leads from a place in the first frame to the same place in frame i. That is the
        // direction WARP_INVERSE_MAP below wants: from the result to the source.
        const cv::Matx33d there = capture.homography(0, static_cast<int>(i));
        // The four places of the Bayer pattern are moved one by one as half-size planes.
        // Interpolating in the mosaic itself would mix neighbours of different colours.
        for (int position = 0; position < 4; ++position) {
            const int left = position % 2, top = position / 2;
            cv::Mat plane(capture.height / 2, capture.width / 2, CV_32FC1), ones(plane.size(), CV_32FC1, 1.0), moved,
                in;
            for (int y = 0; y < plane.rows; ++y)
                for (int x = 0; x < plane.cols; ++x)
                    plane.at<float>(y, x) = frames[i].view().at(2 * x + left, 2 * y + top);
            // Column x of the plane is column 2x + left of the frame. So the motion is applied
            // between a step out to the frame and a step back: with left = 1 and a motion of 6 to
            // the right, column 10 becomes 21, then 27, then 13.
            const cv::Matx33d to_frame(2, 0, left, 0, 2, top, 0, 0, 1);
            const cv::Matx33d map = to_frame.inv() * there * to_frame;
            cv::warpPerspective(plane, moved, map, plane.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
            // A plane of ones moved the same way shows which samples are whole. Beyond the edge
            // the warp reads 0, so a sample that mixes in some of the border falls below 1 and is
            // left out. The threshold sits slightly under 1 to allow for rounding.
            cv::warpPerspective(ones, in, map, plane.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
            for (int y = 0; y < plane.rows; ++y)
                for (int x = 0; x < plane.cols; ++x)
                    if (in.at<float>(y, x) > 0.999f) {
                        sum.at<float>(2 * y + top, 2 * x + left) += moved.at<float>(y, x);
                        count.at<float>(2 * y + top, 2 * x + left) += 1;
                    }
        }
    }
    cv::Mat mean;
    cv::Mat(sum / count * 4).convertTo(mean, CV_16UC1); // finer steps than the frames'
    sim::SimulatedCapture untouched = capture;
    const sim::Picture single = sim::picture(untouched.records()[0]);
    const std::array<float, 4> balance = bayer_spread(frames[0].awb_gain, frames[0].bayer); // the merges' blocks
    // The mean was multiplied by 4, so its black level must be too, or the score would see a
    // brightness offset. The truth is that of the first frame, to which all frames were moved, and
    // the score covers the area of the merge it stands beside.
    return sim::score({view_of<const std::uint16_t>(mean), 4 * single.black.levels[0], balance}, single,
                      capture.truth(0), &area);
}

// How many frames have their camera motion found, and how far off the worst of them is at a corner, in pixels of the
// frame.
std::string found_motion(const sim::SimulatedCapture& capture) {
    sim::SimulatedCapture work = capture;
    std::vector<_tag_RAWImage> frames = work.records();
    cv::Mat gains(capture.height, capture.width, CV_16UC1);
    lsc_resize(work.lens_shading(), gains, frames[0].bayer, frames[0].awb_gain);
    const int black = static_cast<int>(frames[0].black_level[0]);
    // One value for each block of 2 x 2 samples, so what camera_motion finds is in pixels of half
    // the frame's size.
    std::vector<cv::Mat> luminance;
    for (const _tag_RAWImage& frame : frames) {
        luminance.emplace_back(capture.height / 2, capture.width / 2, CV_16SC1);
        burst::normalise(frame.view(), view_of<const std::uint16_t>(gains),
                         {14, {black, black, black, black}, {1, 1, 1, 1}, 6}, view_of<std::int16_t>(luminance.back()));
    }
    const auto camera = burst::camera_motion(luminance);
    int found = 0;
    double worst = 0;
    for (int i = 1; i < static_cast<int>(frames.size()); ++i) {
        // The first frame is the reference and has no entry, so the motion of frame i is at i - 1.
        // An empty entry means that no motion was found; it counts neither as found nor towards
        // the worst.
        const auto& map = camera[static_cast<std::size_t>(i) - 1];
        if (!map) continue;
        ++found;
        // Pixel x of the luminance covers columns 2x and 2x + 1 of the frame, so its centre is at
        // 2x + 0.5: pixel 10 lies at 20.5. Without the half, a motion with rotation or scale would
        // be compared with the truth at slightly wrong places.
        const cv::Matx33d to_frame(2, 0, 0.5, 0, 2, 0.5, 0, 0, 1);
        const cv::Matx33d in_frame = to_frame * cv::Matx33d(map->data()) * to_frame.inv();
        const cv::Matx33d truth = capture.homography(0, i);

        // Both maps are applied to the frame's corners, and the third coordinate divided out to
        // get pixels. If no frame has its motion found, worst stays 0: "0/5 off 0.00" tells of no
        // match, not of a perfect one.
        for (const cv::Vec3d& corner : {cv::Vec3d(0, 0, 1), cv::Vec3d(capture.width, 0, 1),
                                        cv::Vec3d(0, capture.height, 1), cv::Vec3d(capture.width, capture.height, 1)}) {
            const cv::Vec3d a = in_frame * corner, b = truth * corner;
            worst = std::max(worst, std::hypot(a[0] / a[2] - b[0] / b[2], a[1] / a[2] - b[1] / b[2]));
        }
    }
    char text[80];
    std::snprintf(text, sizeof text, " | camera %d/%d off %5.2f", found, static_cast<int>(frames.size()) - 1, worst);
    return text;
}

// Keeps the order that main's heading announces: gain, detail, blocks that got worse. The last is
// a share and is printed in percent, 0.031 as 3.1%.
std::string column(const char* name, const sim::PictureScore& score) {
    char text[80];
    std::snprintf(text, sizeof text, " | %s %5.2f dB %5.2f %4.1f%%", name, score.gain, score.detail, 100 * score.worse);
    return text;
}

// Drawn names come first, so a file called just "dusk" is not read. A photo that OpenCV cannot
// read comes back as an empty picture, and the program ends there.
sim::Scene scene_of(const std::string& photo, int width, int height) {
    if (const std::optional<sim::Scene> drawn = sim::drawn_scene(photo, width, height)) return *drawn;
    const cv::Mat picture = cv::imread(photo, cv::IMREAD_COLOR);
    if (!picture.empty()) return sim::photo_scene(picture, width, height);
    std::fprintf(stderr, "%s: cannot be read as a photo\n", photo.c_str());
    std::exit(1);
}

// An unknown name ends the program while the arguments are still being read, before anything is
// simulated.
MergeMode mode_of(const std::string& merge) {
    if (merge == "gpu") return MergeMode::kPlexo;
    if (merge == "vanto") return MergeMode::kVanto;
    if (merge == "mf") return MergeMode::kMf;
    if (merge == "lumfa") return MergeMode::kLumfa;
    std::fprintf(stderr, "%s: no merge\n", merge.c_str());
    std::exit(1);
}

// What each merge keeps of the gain and the detail that it has without blur, and whether the sharpest frame leads.
class BlurCosts {
public:
    // Keeps references to both, so they must outlive this object, and a later change to either
    // would act on the merges still to come. main makes the object once all arguments are read.
    BlurCosts(EveryMerge& merge, const std::vector<MergeMode>& modes) : merge_(merge), modes_(modes) {}

    // Returns the columns of a line for each blur.
    std::vector<std::string> compare(const sim::Scene& scene, sim::CaptureSettings settings,
                                     const std::vector<float>& blurs) {
        std::vector<std::string> lines;
        // Simulated before the loop sets a blur, with otherwise the same settings and seed, so
        // that blur is the one setting in which the captures differ. The settings are a copy,
        // which leaves the caller's as they were.
        const sim::SimulatedCapture steady = sim::simulate(scene, settings);
        // The steady capture must be merged onto the same reference frame as the blurred one, so
        // its scores are kept by merge and frame.
        std::map<std::pair<MergeMode, int>, sim::PictureScore> best_scores; // by reference
        for (const float blur : blurs) {
            settings.blur = blur;
            const sim::SimulatedCapture capture = sim::simulate(scene, settings);
            sim::SimulatedCapture work = capture;
            std::vector<_tag_RAWImage> frames = work.records();
            const int count = static_cast<int>(frames.size());
            // The true sharpest frame, known from the simulation. When several are equally sharp,
            // the first of them counts.
            int sharpest = 0;
            for (int i = 1; i < count; ++i)
                if (capture.blur(i) < capture.blur(sharpest)) sharpest = i;
            const int chosen = select_frames_1(frames, count, count, faceInfo());
            Sums& sums = sums_[blur];
            // This records whether the program's own choice was right. The merges below are led by
            // the true sharpest frame whatever was chosen, so a wrong choice shows in this count
            // and not in what they keep.
            sums.right += chosen == sharpest;
            ++sums.captures;
            char text[100];
            std::snprintf(text, sizeof text, " blur %2.0f leader blurred by %4.1f", static_cast<double>(blur),
                          static_cast<double>(capture.blur(chosen)));
            std::string line = text;
            for (const MergeMode mode : modes_) {
                // try_emplace tells whether the entry is new, and the steady merge runs in that
                // case alone. Two blurs with the same sharpest frame share one result.
                const auto [found, missing] = best_scores.try_emplace({mode, sharpest});
                if (missing) found->second = score(mode, steady, sharpest);
                const sim::PictureScore& best = found->second;
                const sim::PictureScore own = score(mode, capture, sharpest);
                // Parts of what the merge reaches without blur: 4.5 dB where the steady capture
                // gives 6 dB is 0.75, and 1 means that blur cost nothing.
                const Shares shares = {own.gain / best.gain, own.detail / best.detail};
                sums.shares[mode].gain += shares.gain;
                sums.shares[mode].detail += shares.detail;
                std::snprintf(text, sizeof text, " | %s %5.2f dB %4.2f, keeps %4.2f %4.2f", name_of(mode), own.gain,
                              own.detail, shares.gain, shares.detail);
                line += text;
            }
            lines.push_back(line);
        }
        return lines;
    }

    // Goes through the blurs in rising order. Without --blur nothing was added up and nothing is
    // printed. What is averaged are the parts kept, so a capture with a small gain weighs as much
    // as one with a large gain.
    void print_means() const {
        for (const auto& [blur, sums] : sums_) {
            std::printf("blur %2.0f: the sharpest frame leads in %d of %d", static_cast<double>(blur), sums.right,
                        sums.captures);
            for (const auto& [mode, shares] : sums.shares)
                std::printf(" | %s keeps %.3f %.3f", name_of(mode), shares.gain / sums.captures,
                            shares.detail / sums.captures);
            std::printf("\n");
        }
    }

private:
    // In compare the parts for one capture, in Sums their totals, which print_means divides by the
    // number of captures.
    struct Shares {
        double gain = 0, detail = 0;
    };
    // Gathered for one blur over all photos, lights, gains and shakes. Each capture adds once for
    // each merge, so captures is the divisor for all of them.
    struct Sums {
        int captures = 0, right = 0;
        std::map<MergeMode, Shares> shares;
    };

    // A failed merge ends the program, because a capture left out for one merge would make the
    // means of the merges incomparable.
    sim::PictureScore score(MergeMode mode, const sim::SimulatedCapture& capture, int reference) {
        const EveryMerge::Merged merged = merge_(mode, capture, reference);
        if (merged.result == KEL_NYXE_OK) return merged.score;
        std::fprintf(stderr, "%s failed with %d\n", name_of(mode), merged.result);
        std::exit(1);
    }

    EveryMerge& merge_;
    const std::vector<MergeMode>& modes_;
    std::map<float, Sums> sums_;
};

} // namespace

int main(int argc, char** argv) {
    // Without options these give 1 x 3 x 2 = 6 lines for a photo. The empty list of blurs is what
    // selects the comparison of the merges with each other.
    std::vector<float> gains = {4, 16, 40}, shakes = {20, 100}, lights = {0}, blurs;
    std::vector<std::string> photos;
    std::vector<MergeMode> modes = {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa};
    unsigned seed = 1;
    int width = 1280;
    bool camera_only = false;
    EveryMerge merge;
    for (int i = 1; i < argc; ++i) {
        // An option with a value counts as one if another argument follows. As the last word,
        // "--gain" falls through to the end of the chain and is taken for the name of a photo.
        const bool more = i + 1 < argc;
        if (more && !std::strcmp(argv[i], "--light"))
            lights = numbers(argv[++i]);
        else if (more && !std::strcmp(argv[i], "--gain"))
            gains = numbers(argv[++i]);
        else if (more && !std::strcmp(argv[i], "--shake"))
            shakes = numbers(argv[++i]);
        else if (more && !std::strcmp(argv[i], "--blur"))
            blurs = numbers(argv[++i]);
        else if (more && !std::strcmp(argv[i], "--merge"))
            modes = {mode_of(argv[++i])};
        else if (more && !std::strcmp(argv[i], "--seed"))
            seed = static_cast<unsigned>(std::atoi(argv[++i]));
        else if (more && !std::strcmp(argv[i], "--width"))
            width = std::atoi(argv[++i]);
        else if (!std::strcmp(argv[i], "--camera"))
            camera_only = true;
        else if (!std::strcmp(argv[i], "--plain"))
            merge.method = Method::kPlain;
        else
            photos.push_back(argv[i]);
    }
    // Comes after the loop so that --camera wins over --merge in whichever order they are given.
    // With no merges left, a line has just the column on the camera's motion.
    if (camera_only) modes.clear();
    if (photos.empty()) photos.push_back(kDrawn);
    BlurCosts costs(merge, modes);
    std::printf("columns of a merge: gain, detail kept, blocks worse by 3 dB\n");
    for (const std::string& photo : photos) {
        const int height = width * 3 / 4;
        const sim::Scene scene = scene_of(photo, width + 2 * kRoom, height + 2 * kRoom).middle(width, height);
        for (const float light : lights)
            for (const float gain : gains)
                for (const float shake : shakes) {
                    sim::CaptureSettings settings = sim::burst(6);
                    settings.sensor_gain = gain;
                    settings.shake = shake;
                    settings.seed = seed;
                    // Light is counted in stops: -2 leaves a quarter of it, 0 all of it.
                    const sim::Scene dimmed = scene.dimmed(std::exp2(light));
                    // Gives no lines without --blur, and the block below adds one in just that
                    // case, so a run prints one kind of line or the other.
                    std::vector<std::string> lines = costs.compare(dimmed, settings, blurs);
                    if (blurs.empty()) {
                        const auto capture = sim::simulate(dimmed, settings);
                        std::string line = found_motion(capture);
                        for (const MergeMode mode : modes) {
                            const auto merged = merge(mode, capture);
                            if (merged.result != KEL_NYXE_OK) return 1;
                            line += column(name_of(mode), merged.score);
                            // The best possible result is scored over the area that this merge
                            // reports, so it appears beside LUMFA alone and is missing when
                            // --merge picks another.
                            if (mode == MergeMode::kLumfa)
                                line += column("possible", best_possible(capture, merged.area));
                        }
                        lines.push_back(line);
                    }
                    // Names are cut at 12 characters to keep the columns in place. The path's text
                    // lives until the end of the printf statement, which is long enough for c_str.
                    for (const std::string& line : lines)
                        std::printf("%-12.12s %+.0f gain %2.0f shake %3.0f%s\n",
                                    std::filesystem::path(photo).stem().c_str(), static_cast<double>(light),
                                    static_cast<double>(gain), static_cast<double>(shake), line.c_str());
                    // Shows a setting's lines at once, even when the output goes to a file or a
                    // pipe.
                    std::fflush(stdout);
                }
    }
    costs.print_means();
}
