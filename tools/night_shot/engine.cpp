// Takes the picture with the engine's own parameters, which the exported functions keep fixed.
#include <chrono>
#include <cmath>

#include "api/frame_record.h"
#include "api/input_check.h"
#include "api/plane_copy.h"
#include "api/settings.h"
#include "api/working_memory.h"
#include "night_shot/shot.h"
#include "nyxa/engine.h"

namespace nyxe::tools {
namespace {

// Handed to Duskmerge_Run as its callback; it ignores its arguments and returns 0 each time.
std::int64_t go_on(std::int64_t, std::int64_t, void*) { return 0; }

// Reads the first frame, so check must have passed before. The face list made here only points at
// the rectangles that the capture owns.
DSKMG_Param parameters(const Capture& capture, const Options& options) {
    const KEL_NYXE_Faces faces = {static_cast<std::int32_t>(capture.faces.size()),
                                  const_cast<__tag_rect*>(capture.faces.data()), capture.face_rotation};
    DSKMG_Param param;
    param.loglevel = log_level();
    // A merge alone sets this to 0 whatever --ai asked for, so --only merge with --ai 2 still
    // gives 0.
    param.ai_workmode = options.only_merge ? 0 : options.ai;
    param.ai_model_index = 11;
    param.use_hta = 2;
    // An empty choice counts as kPlexo here, so auto and gpu set this flag and mf, vanto and lumfa
    // clear it, while param.merge below still tells auto from gpu.
    param.use_plexo = options.merge.value_or(MergeMode::kPlexo) == MergeMode::kPlexo;
    param.merge = options.merge;
    param.methods = options.methods;
    param.camerastate = options.camera_state;
    param.cameramode = capture.camera_mode;
    param.width = capture.width;
    param.height = capture.height;
    param.platform = 4;
    param.scene_mode = capture.scene_mode;
    param.faceInfo = read_faces(&faces, capture.height, capture.height);
    fill_lens_shading(capture.frames[0].info, param.lensShading);
    return param;
}

float exposure(const CapturedFrame& frame) { return frame.info.shutter * frame.info.sensorGain * frame.info.ispGain; }

// What the exported functions check on their road, and that a merge alone gets frames that fit together.
int check(Capture& capture, bool only_merge) {
    // This also makes sure that frames[0] exists for the lines below and for parameters.
    if (capture.frames.size() < 2) return NYXE_REFUSE("a capture of %zu frames", capture.frames.size());
    const float first = exposure(capture.frames[0]);
    // Each frame is measured against the first, not against its neighbour: with a first exposure
    // of 100, one of 104 passes and one of 106 is refused.
    for (const CapturedFrame& frame : capture.frames)
        if (only_merge && std::abs(exposure(frame) / first - 1) > 0.05f)
            return NYXE_REFUSE("frames of several exposures for a merge alone");
    for (std::size_t i = 0; i < capture.frames.size(); ++i) {
        const OvlxImage image = capture.descriptor(static_cast<int>(i));
        if (const int result = check_raw_image(image, "a frame")) return result;
        if (const int result = check_frame_info(capture.frames[i].info, image, "a frame")) return result;
    }
    // One table is enough, as parameters takes the lens shading from the first frame.
    return check_lens_shading(capture.frames[0].info);
}

// The engine takes tight rows alone.
void close_gaps(Capture& capture) {
    // The call needs its qualified name, since this function hides the one for planes. The capture
    // gets its new pitch, two bytes per sample, only after all descriptors of the loop are taken.
    for (int i = 0; i < static_cast<int>(capture.frames.size()); ++i) nyxe::close_gaps(capture.descriptor(i));
    capture.pitch = 2 * capture.width;
}

} // namespace

Shot shoot_with_engine(Capture& capture, const Options& options) {
    Shot shot;
    shot.result = check(capture, options.only_merge);
    if (shot.result != KEL_NYXE_OK) return shot;
    DSKMG_Param param = parameters(capture, options);
    WorkingMemory memory;
    const std::int64_t bytes = get_working_buffer_size(param.cameramode, param.width, param.height);
    if (!memory.map(bytes) || !memory.open_manager()) {
        shot.result = KEL_NYXE_ERR_NO_MEMORY;
        return shot;
    }
    // The output points into shot.samples, which must not be resized until the run is over.
    OvlxImage output = output_image(capture, shot.samples);
    close_gaps(capture);
    // Taken after close_gaps, so that the records are made from a capture whose rows are already
    // tight.
    const std::vector<_tag_RAWImage> frames = capture.records();

    Engine* engine = nullptr;
    shot.result = Duskmerge_Init(memory.manager(), engine, param);
    if (shot.result == KEL_NYXE_OK) {
        RunObserver observer;
        // The clock covers the run alone, without the mapping of memory and the start of the
        // engine.
        const auto start = std::chrono::steady_clock::now();
        shot.result = options.only_merge
                          ? merge_burst_alone(memory.manager(), engine, frames, param, output)
                          : Duskmerge_Run(memory.manager(), engine, frames, param, output, go_on, nullptr);
        shot.milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
        shot.record = observer.record;
        shot.rect = param.out_rect;
    }
    // Tests the pointer and not the result, so an engine left by a failed start is released too.
    // The working memory outlives this call.
    if (engine != nullptr) Duskmerge_Uninit(memory.manager(), engine);
    return shot;
}

} // namespace nyxe::tools
