/*
 * Logs the inputs of a run at info level and changes none of them. General settings come first,
 * then the layout of each frame and of the output, and last the gains and levels of each frame.
 * The memory manager and the engine are printed as addresses and never followed.
 */
#include "nyxa/prepare/input_log.h"

#include "base/bayer.h"
#include "base/log.h"

namespace nyxe {

void param_log(const void* memory_manager, const Engine* engine, const std::vector<_tag_RAWImage>& frames,
               const DSKMG_Param& param, const OvlxImage& output) {
    // Indexed by the bayer value itself, so the order of the names matters. Values that
    // is_bayer_order rejects print "?" and never reach the array.
    constexpr const char* kBayerNames[] = {"ZBP_RGGB", "ZBP_GRBG", "ZBP_GBRG", "ZBP_BGGR"};
    const auto log = [](const char* format, auto... values) { PRAX_qv::logPrint(PRAX_qv::kInfo, format, values...); };
    const int count = static_cast<int>(frames.size());
    log("function %s in", __func__);
    log("input size=%d,fnum=%d", count, count);
    log("work_buffer=%p,handle=%p", memory_manager, static_cast<const void*>(engine));
    const _tag_KEL_LenshadingTable& grid = param.lensShading;
    const faceInfo& faces = param.faceInfo;
    log("log_level=%d,faceNum=%d,enable_lsc=%d", static_cast<int>(param.loglevel), faces.face_cnt,
        static_cast<int>(grid.enable_lsc));
    // The grid is read only when it is enabled; the first entry of each of the four tables serves
    // as a sample.
    if (grid.enable_lsc)
        log("lsc_w=%d,lsc_h=%d,table[0~3][0]={%.6f,%.6f,%.6f,%.6f}", grid.lsc_w, grid.lsc_h, grid.table[0][0],
            grid.table[1][0], grid.table[2][0], grid.table[3][0]);
    // Guards rects[0], which is read only if there is a face. Further faces appear in the count
    // alone.
    if (faces.face_cnt > 0)
        log("face rect=[%d,%d,%d,%d]", faces.rects[0].left, faces.rects[0].top, faces.rects[0].right,
            faces.rects[0].bottom);
    for (int i = 0; i < count; ++i) {
        const _tag_RAWImage& f = frames[static_cast<std::size_t>(i)];
        log("Input[%02d]# width=%d,height=%d,step=%d,planes[0]=%p,bayer=%s,depth=%d", i, f.width, f.height, f.step,
            static_cast<void*>(f.data), is_bayer_order(f.bayer) ? kBayerNames[f.bayer] : "?", f.depth);
    }
    log("Output   # width=%d,height=%d,step=%d,planes[0]=%p", output.width, output.height, output.pitches[0],
        static_cast<void*>(output.planes[0]));
    // A second loop keeps the layouts together: with two frames, both layout lines and the output
    // line come before the first gains.
    for (int i = 0; i < count; ++i) {
        const _tag_RAWImage& f = frames[static_cast<std::size_t>(i)];
        log("Input[%02d]# sensorGain=%.3f,ispGain=%.3f,totalGain=%.3f,shutter=%.3f,ev=%.3f", i, f.sensorGain, f.ispGain,
            f.totalGain, f.shutter, f.ev);
        log("Input[%02d]# awb_gain={%.6f,%.6f,%.6f},black_level={%d,%d,%d,%d}", i, f.awb_gain[0], f.awb_gain[1],
            f.awb_gain[2], static_cast<int>(f.black_level[0]), static_cast<int>(f.black_level[1]),
            static_cast<int>(f.black_level[2]), static_cast<int>(f.black_level[3]));
    }
    log("function %s out", __func__);
}

} // namespace nyxe
