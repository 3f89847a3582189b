// Runs the engine on a simulated capture, with the parameters and the callback that a test wants.
#pragma once

#include <functional>
#include <optional>

#include "nyxa/engine.h"
#include "nyxa/run_record.h"
#include "simulator/capture.h"

namespace nyxe::test {

class EngineShot {
public:
    // The samples of the capture are used up.
    explicit EngineShot(tools::Capture& capture) : capture_(capture) {
        param.camerastate = 3;
        param.cameramode = capture.camera_mode;
        param.width = capture.width;
        param.height = capture.height;
        param.lensShading = capture.lens_shading();
        param.faceInfo.face_cnt = static_cast<std::int32_t>(capture.faces.size());
        std::copy(capture.faces.begin(), capture.faces.end(), param.faceInfo.rects);
    }

    // `merge` keeps tests off the GPU, which is slow without one.
    int run(MergeMode merge = MergeMode::kMf) {
        Engine* engine = nullptr;
        int result = Duskmerge_Init(nullptr, engine, param);
        if (result == KEL_NYXE_OK) result = run(engine, merge);
        Duskmerge_Uninit(nullptr, engine);
        return result;
    }

    // Merges all frames, without aligning and fusing other exposures. Without a mode the camera's decides.
    int merge_alone(std::optional<MergeMode> merge) {
        Engine* engine = nullptr;
        param.use_plexo = merge == MergeMode::kPlexo;
        param.merge = merge;
        int result = Duskmerge_Init(nullptr, engine, param);
        OvlxImage image = output_image();
        if (result == KEL_NYXE_OK) result = merge_burst_alone(nullptr, engine, capture_.records(), param, image);
        Duskmerge_Uninit(nullptr, engine);
        return result;
    }

    int run(Engine* engine, std::optional<MergeMode> merge = MergeMode::kMf) {
        OvlxImage image = output_image();
        param.merge = merge;
        RunObserver observer;
        // What the pipeline expects of a callback's parameter: the third word says where the reference goes.
        struct Words {
            EngineShot* self;
            void* unused;
            std::int32_t* reference;
        } words = {this, nullptr, &reported_reference};
        const int result = Duskmerge_Run(
            nullptr, engine, capture_.records(), param, image,
            [](std::int64_t, std::int64_t, void* parameter) { return static_cast<Words*>(parameter)->self->answer(); },
            &words);
        record = observer.record;
        return result;
    }

    std::function<std::int64_t()> answer = [] { return 0; };
    DSKMG_Param param;
    cv::Mat output;
    RunRecord record;
    std::int32_t reported_reference = -1;

private:
    OvlxImage output_image() {
        output = cv::Mat(capture_.height, capture_.width, CV_16UC1, cv::Scalar(0xABCD));
        OvlxImage image = capture_.descriptor(0);
        image.planes[0] = output.data;
        image.pitches[0] = 2 * capture_.width;
        return image;
    }

    tools::Capture& capture_;
};

} // namespace nyxe::test
