// What camera modes decide beyond the numbers of the tuning table.
#pragma once

#include <cstdint>
#include <vector>

#include "base/records.h"
#include "lumfa/lumfa.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

struct CaptureTuning;

bool is_one_of(int cameramode, const std::vector<int>& modes);

// The merge that a capture takes when there is no GPU for it.
MergeMode merge_on_processor(const DSKMG_Param& param);

// The network of the denoiser.
std::uint32_t denoiser_model(const DSKMG_Param& param);

// Most modes need nothing.
PurpleAmounts purple_amounts(int cameramode, float total_gain, int lux_index);

// Some cameras report too little gain in the dark. Captures leave the record's mode at 0, which changes nothing: their
// own gains are right.
void correct_gains(md& record);

// Only a few sensors settle below the black level that they report. For some the caller's value says how far.
void settle_black_level(int cameramode, CaptureTuning& tuning);

// Adjusts what the stages do to a merged frame. It comes last, after the caller's own values.
void adjust_merged_frame(int cameramode, bool faces, CaptureTuning& tuning);

} // namespace nyxe
