// The merges on the processor and RAW sharpening at 12 megapixels: time, and what the merges gain on the picture
// measure.   merge_bench [WIDTH [SENSOR_GAIN [RUNS]]]
#include <cstdio>
#include <cstdlib>

#include "base/mat.h"
#include "burst/mf_impl.h"
#include "lumfa/lumfa.h"
#include "raw/lens_shading.h"
#include "simulator/capture.h"
#include "simulator/measure.h"
#include "timing.h"
#include "vanto/raw_sharpen.h"
#include "vanto/structure_sharpen.h"
#include "vanto/vanto.h"

using namespace nyxe;

namespace {

// Some merges end at black, which alone takes noise out of dark places: so must all that is compared.
cv::Mat cut_at_black(const sim::Picture& picture) {
    cv::Mat samples(picture.samples.height(), picture.samples.width(), CV_16UC1);
    // picture.at gives the value above black, negative where noise took the sample below it. Such
    // a value becomes 0 before black is added again: -5 at a black level of 64 is stored as 64.
    fill<std::uint16_t>(samples,
                        [&](int x, int y) { return std::max(picture.at(x, y), 0.0f) + picture.black.at(x, y); });
    return samples;
}

// Times one way of merging at a time and scores its picture against the first frame alone. The
// capture is held by reference and must outlive the bench. The methods work on copies of it, since
// some merges write into the frames they are given.
struct Bench {
    const sim::SimulatedCapture& capture;
    int runs;

    // Every run needs frames that no run has touched.
    double fastest_after(const auto& prepare, const auto& work) const {
        // The preparation runs outside the timed work, so work is measured once after each
        // preparation and the least time is kept here. With no runs the result stays 1e30.
        double best = 1e30;
        for (int i = 0; i < runs; ++i) {
            prepare();
            best = std::min(best, fastest(work, 1));
        }
        return best;
    }

    // Compares with the first frame of a fresh copy, and with the truth for that frame, so a merge
    // must have the first frame as its reference to be scored rightly. Both pictures are cut at
    // black in the same way; otherwise a merge that cuts would seem to have taken away noise.
    void report(const char* name, double time, const sim::Picture& merged, const __tag_rect& area) const {
        sim::SimulatedCapture untouched = capture;
        const sim::Picture single = sim::picture(untouched.records()[0]);
        const cv::Mat cut_merged = cut_at_black(merged), cut_single = cut_at_black(single);
        const sim::PictureScore score =
            sim::score({view_of<const std::uint16_t>(cut_merged), merged.black},
                       {view_of<const std::uint16_t>(cut_single), single.black}, capture.truth(0), &area);
        std::printf("%-32s %6.0f ms, gain %.2f dB, dark third %.2f dB, worse %.2f %%, detail %.2f\n", name, time,
                    score.gain, score.dark_gain, 100 * score.worse, score.detail);
    }

    void mf_impl(const char* name, Method method) const {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        __tag_rect area{};
        cv::Mat gain_map(capture.height, capture.width, CV_16UC1);
        const auto prepare = [&] {
            work = capture;
            frames = work.records();
            lsc_resize(work.lens_shading(), gain_map, frames[0].bayer, frames[0].awb_gain);
        };
        // The constructor is within the time, the shading map is not. The area has to be fetched
        // inside, as the merge is gone when the function returns.
        const double time = fastest_after(prepare, [&] {
            MF_Impl merge(frames, static_cast<int>(frames.size()), gain_map, {2.25f, 32, {}, method});
            if (merge.run() != KEL_NYXE_OK) std::exit(1);
            area = merge.valid_rect();
        });
        // The result is read from the first frame's own samples, which is why a new copy is needed
        // before each run. It is scored with a black level of 0, whereas the other two merges
        // report the frame's.
        report(name, time, {frames[0].view(), 0}, area);
    }

    void vanto(const char* name, Method method) const {
        sim::SimulatedCapture work = capture;
        std::vector<std::uint16_t> samples(work.frames[0].samples.size());
        std::vector<OvlxImage> frames;
        for (int i = 0; i < std::ssize(work.frames); ++i) frames.push_back(work.descriptor(i));
        // Starts as a copy of the first frame's descriptor, so that size and format agree, and
        // then gets samples of its own. As the result goes there and not into a frame, the runs
        // can share one set of frames.
        OvlxImage output = frames[0];
        output.planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
        VANTOrawInfo info;
        std::copy_n(work.frames[0].info.blackLevel, 4, info.u32BlackLevel.begin());
        info.fSensorGain = work.frames[0].info.sensorGain;
        const double time = fastest(
            [&] {
                // A handle is made and given back in each run, so its cost is part of the time.
                // The levels must be set between Init and the frames.
                VANTOHandle* handle = nullptr;
                if (KVANTO_VANTOPLUS_Init(nullptr, handle, method) != KEL_NYXE_OK) std::exit(1);
                KVANTO_SetRawInfo(*handle, info);
                if (KVANTO_ProcessFrames_MT(*handle, frames, 0) != KEL_NYXE_OK ||
                    KVANTO_RunVantoplusImage(*handle, {}, output) != KEL_NYXE_OK)
                    std::exit(1);
                KVANTO_VANTOPLUS_Uninit(handle);
            },
            runs);
        // Scored over the whole picture, while the other merges name an area of their own.
        report(name, time, {{samples.data(), output.width, output.height}, static_cast<float>(info.u32BlackLevel[0])},
               {0, 0, output.width, output.height});
    }

    // Takes the first count frames of the capture, so that two and six frames are compared on the
    // same scene and noise. The result is read from frame 0, which is also the reference.
    void lumfa(const char* name, int count, std::uint32_t spatial, Method method = Method::kBest) const {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        md record;
        const auto prepare = [&] {
            work = capture;
            frames = work.records();
            // Clears what the run before left in the record, including its results, before all
            // inputs are set again.
            record = {};
            record.method = method;
            record.stepmask = kLumfaMerge;
            record.idxref = 0;
            record.spatial = spatial;
            record.csvar = spatial != 0 ? 3.0f : 16.0f;
            record.count = count;
            for (int i = 0; i < count; ++i) record.input[i] = work.descriptor(i);
            for (int i = 0; i < 4; ++i) record.blacklevel[i] = static_cast<int>(frames[0].black_level[i]);
            // The record wants the gains in the opposite order to the frame's: the last of the
            // three comes first.
            record.wbbgr = {frames[0].awb_gain[2], frames[0].awb_gain[1], frames[0].awb_gain[0]};
            record.sensorgain = frames[0].sensorGain;
        };
        const double time = fastest_after(prepare, [&] {
            if (lumfa_run(record) != KEL_NYXE_OK) std::exit(1);
        });
        report(name, time, sim::picture(frames[0]), record.croprect);
    }

    void sharpen() const {
        sim::SimulatedCapture work = capture;
        const _tag_RAWImage frame = work.records()[0];
        std::vector<std::uint16_t> result(work.frames[0].samples.size());
        const View<std::uint16_t> target(result.data(), frame.width, frame.height);
        // A plain copy of the same frame serves as the measure, which makes the figures comparable
        // between machines: 30 ms where the copy takes 10 ms is printed as 3.0 times. Sharpening
        // writes to a buffer of its own, so the frame needs no renewal between runs.
        const double copy = plain_copy(as_mat(frame));
        const auto time = [&](const char* name, auto&& sharpen) {
            const double best = fastest(sharpen, runs);
            std::printf("%-32s %6.0f ms, %.1f times a parallel copy\n", name, best, best / copy);
        };
        time("RAW sharpening", [&] { sharpen_structure(frame.view(), target, frame.depth, 60); });
        time("RAW sharpening, plain", [&] {
            KVANTO_RawSharpen(frame.view(), target, frame.depth, frame.bayer, {.sharpLevel = 60, .baseSharpLevel = 60});
        });
    }
};

} // namespace

int main(int argc, char** argv) {
    const int width = argc > 1 ? std::atoi(argv[1]) : 4096;
    // The default width gives 4096 x 3072 samples, about 12.6 million. An eighth of the light is
    // three stops less, which makes noise matter.
    sim::Scene scene = sim::street_scene(width, width * 3 / 4).dimmed(0.125f);
    // Something that moves by itself, which aligning the camera's motion alone cannot bring to
    // rest.
    scene.movers = {sim::walking_figure(scene)};
    sim::CaptureSettings settings = sim::burst(6);
    if (argc > 2) settings.sensor_gain = std::strtof(argv[2], nullptr);
    const sim::SimulatedCapture capture = sim::simulate(scene, settings);

    const Bench bench{capture, argc > 3 ? std::atoi(argv[3]) : 3};
    bench.vanto("VANTO, six frames", Method::kBest);
    bench.vanto("VANTO, plain", Method::kPlain);
    bench.mf_impl("MF_Impl, six frames", Method::kBest);
    bench.mf_impl("MF_Impl, six, plain", Method::kPlain);
    bench.lumfa("LUMFA, six frames", 6, 1);
    bench.lumfa("LUMFA, six, plain", 6, 1, Method::kPlain);
    bench.lumfa("LUMFA, two frames", 2, 1);
    bench.lumfa("LUMFA, two, plain", 2, 1, Method::kPlain);
    bench.lumfa("LUMFA, two by frequencies", 2, 0);
    bench.lumfa("LUMFA, two by frequencies, plain", 2, 0, Method::kPlain);
    bench.sharpen();
}
