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

struct Bench {
    const sim::SimulatedCapture& capture;
    int runs;

    // Every run needs frames that no run has touched.
    double fastest_after(const auto& prepare, const auto& work) const {
        double best = 1e30;
        for (int i = 0; i < runs; ++i) {
            prepare();
            best = std::min(best, fastest(work, 1));
        }
        return best;
    }

    void report(const char* name, double time, const sim::Picture& merged, const __tag_rect& area) const {
        sim::SimulatedCapture untouched = capture;
        const sim::PictureScore score =
            sim::score(merged, sim::picture(untouched.records()[0]), capture.truth(0), &area);
        std::printf("%-26s %6.0f ms, gain %.2f dB, dark third %.2f dB, worse %.2f %%, detail %.2f\n", name, time,
                    score.gain, score.dark_gain, 100 * score.worse, score.detail);
    }

    void mf_impl() const {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        __tag_rect area{};
        cv::Mat gain_map(capture.height, capture.width, CV_16UC1);
        const auto prepare = [&] {
            work = capture;
            frames = work.records();
            lsc_resize(work.lens_shading(), gain_map, frames[0].bayer, frames[0].awb_gain);
        };
        const double time = fastest_after(prepare, [&] {
            MF_Impl merge(frames, static_cast<int>(frames.size()), gain_map, {2.25f, 32, {}});
            if (merge.run() != KEL_NYXE_OK) std::exit(1);
            area = merge.valid_rect();
        });
        report("MF_Impl, six frames", time, {frames[0].view(), 0}, area);
    }

    void vanto() const {
        sim::SimulatedCapture work = capture;
        std::vector<std::uint16_t> samples(work.frames[0].samples.size());
        std::vector<OvlxImage> frames;
        for (int i = 0; i < std::ssize(work.frames); ++i) frames.push_back(work.descriptor(i));
        OvlxImage output = frames[0];
        output.planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
        VANTOrawInfo info;
        std::copy_n(work.frames[0].info.blackLevel, 4, info.u32BlackLevel.begin());
        const double time = fastest(
            [&] {
                VANTOHandle* handle = nullptr;
                if (KVANTO_VANTOPLUS_Init(nullptr, handle) != KEL_NYXE_OK) std::exit(1);
                KVANTO_SetRawInfo(*handle, info);
                if (KVANTO_ProcessFrames_MT(*handle, frames, 0) != KEL_NYXE_OK ||
                    KVANTO_RunVantoplusImage(*handle, {}, output) != KEL_NYXE_OK)
                    std::exit(1);
                KVANTO_VANTOPLUS_Uninit(handle);
            },
            runs);
        report("VANTO, six frames", time,
               {{samples.data(), output.width, output.height}, static_cast<float>(info.u32BlackLevel[0])},
               {0, 0, output.width, output.height});
    }

    void lumfa(const char* name, int count, std::uint32_t spatial) const {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        md record;
        const auto prepare = [&] {
            work = capture;
            frames = work.records();
            record = {};
            record.spatial = spatial;
            record.csvar = spatial != 0 ? 3.0f : 16.0f;
            record.count = count;
            for (int i = 0; i < count; ++i) record.input[i] = work.descriptor(i);
            for (int i = 0; i < 4; ++i) record.blacklevel[i] = static_cast<int>(frames[0].black_level[i]);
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
        const double copy = plain_copy(as_mat(frame));
        const auto time = [&](const char* name, auto&& sharpen) {
            const double best = fastest(sharpen, runs);
            std::printf("%-26s %6.0f ms, %.1f times a parallel copy\n", name, best, best / copy);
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
    sim::Scene scene = sim::street_scene(width, width * 3 / 4).dimmed(0.125f);
    scene.movers = {sim::walking_figure(scene)};
    sim::CaptureSettings settings = sim::burst(6);
    if (argc > 2) settings.sensor_gain = std::strtof(argv[2], nullptr);
    const sim::SimulatedCapture capture = sim::simulate(scene, settings);

    const Bench bench{capture, argc > 3 ? std::atoi(argv[3]) : 3};
    bench.vanto();
    bench.mf_impl();
    bench.lumfa("LUMFA, six frames", 6, 1);
    bench.lumfa("LUMFA, two frames", 2, 1);
    bench.lumfa("LUMFA, two by frequencies", 2, 0);
    bench.sharpen();
}
