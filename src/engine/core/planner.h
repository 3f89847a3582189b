// The memory plan of a CPU net. While a net is built, its writer takes a block for every tensor and scratch area and
// gives blocks back when nothing needs them any more; the finished plan is the start of each tensor's block.
#pragma once

#include <cstdint>

#include "engine/core/catalogue.h"

namespace nyxe::engine {

// Steps of the writer. Offsets count from 8, so that 0 means that the image has no room left.
std::uint32_t KelN_MemPlanner_Init(KelN_Net& net);
std::uint32_t KelN_MemPlanner_PlanBlock(KelN_Net& net, std::uint32_t planner, std::uint32_t size);
void KelN_MemPlanner_FreeBlock(KelN_Net& net, std::uint32_t planner, std::uint32_t offset, std::uint32_t size);
// Gives a tensor the block at an offset. False when the image has no room left.
bool KelN_MemPlanner_PlaceTensor(KelN_Net& net, std::uint32_t planner, std::uint32_t tensor, std::uint32_t offset);
bool KelN_MemPlanner_Finalize(KelN_Net& net, std::uint32_t planner);

// Where the plan puts a tensor; 0 when it has no block.
std::uint64_t planned_address(KelN_Net& net, const KelN_Tensor& tensor);

} // namespace nyxe::engine
