// The engine turns one capture into one output frame. It lives from KEL_NYXE_PreProcess to KEL_NYXE_PostProcess and may
// run several captures. The exported functions have checked all that comes from the caller: at least two frames, one
// size and format, tight rows, usable gains.
#pragma once

#include <vector>

#include "base/records.h"
#include "nyxe/nyxe.h"

namespace nyxe {

struct Engine;

// Loads the modules that `param` asks for. `memory_manager` hands out blocks of the working buffer. After a failure
// the engine may exist all the same: release whatever was stored in `engine`.
int Duskmerge_Init(void* memory_manager, Engine*& engine, const DSKMG_Param& param);

// Frames come in capture order; their samples serve as working memory. Writes the output's plane 0 (tight rows, the
// size and format of the frames) and sets `out_rect` and `ref_idx` of `param`; `out_rect` is empty without a picture.
// `callback` is never null; a result of 6 ends the run with KEL_NYXE_ERR_CANCELLED. The engine can run again after any
// result.
int Duskmerge_Run(void* memory_manager, Engine* engine, const std::vector<_tag_RAWImage>& frames, DSKMG_Param& param,
                  OvlxImage& output, KEL_NYXE_ProgressCallback callback, void* callback_parameter);

// Merges frames of one exposure and nothing more: `output` receives the merged frame before any denoiser, fusion or
// tone curve touches it. For the host program and tests.
int merge_burst_alone(void* memory_manager, Engine* engine, const std::vector<_tag_RAWImage>& frames,
                      DSKMG_Param& param, OvlxImage& output);

int Duskmerge_Uninit(void* memory_manager, Engine* engine);

const ModuleVersionInfo* engine_version();

} // namespace nyxe
