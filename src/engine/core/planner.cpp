/*
 * Lays out a CPU net's tensors in two phases. During building, blocks are taken from and returned
 * to an abstract space, and the highest end reached becomes the plan's total; finalizing turns the
 * block list into an array of starts and drops the lists used for building. At run time the class
 * table reserves a region of that total in the workspace, then binds each tensor to workspace plus
 * region plus start. Unbinding and releasing undo this, and releasing needs the total and region
 * unchanged since the reservation.
 */
#include "engine/core/planner.h"

#include <algorithm>

#include "engine/core/log.h"
#include "engine/core/memory.h"

namespace nyxe::engine {
namespace {

constexpr std::uint32_t kPlanStart = 8;
// The space ends at 8 + 0xDFFFFFF8 = 0xE0000000, so the end of a planned block still fits in 32
// bits.
constexpr std::uint32_t kPlanSize = 0xDFFFFFF8;
constexpr std::uint32_t kBlockStep = 16;
constexpr std::uint32_t kZeroBasedRegions = 37; // first build whose offsets count from the region's own start

struct Block {
    std::uint32_t reserved, start, reserved2;
};

// Rounds up to a multiple of 16: 20 becomes 35 / 16 * 16 = 32. Since the space starts at 8, each
// planned offset is 8 more than a multiple of 16.
std::uint32_t block_bytes(std::uint32_t size) { return (size + kBlockStep - 1) / kBlockStep * kBlockStep; }

KelN_MemPlanner& planner_at(KelN_Net& net, std::uint32_t planner) { return net.at<KelN_MemPlanner>(planner); }

// Both conventions lead to the same address. Before build 37 a first block starts at 0 and the
// region is 8; from 37 on the block starts at 8 and the region is 8 - 8 = 0. Either way the data
// begin 8 bytes after net.workspace, where the blob does.
std::uint32_t region_shift(const KelN_Net& net) { return net.build_number < kZeroBasedRegions ? 0 : kPlanStart; }

std::uint32_t reserve(KelN_Net& net, std::uint32_t planner) {
    KelN_MemPlanner& plan = planner_at(net, planner);
    // An empty plan takes nothing from the workspace, and release skips it by the same test.
    if (plan.total == 0) return kNetOk;
    const std::uint32_t offset = KelN_FreeList_Alloc(net, net.workspace_list, plan.total);
    // A CPU net's workspace holds nothing but this region, so it starts where the workspace does.
    if (offset != kPlanStart) return kNetInvalid;
    plan.region = offset - region_shift(net);
    return kNetOk;
}

std::uint32_t bind(KelN_Net& net, std::uint32_t, std::uint32_t tensor) {
    KelN_Tensor& record = net.at<KelN_Tensor>(tensor);
    record.bound = planned_address(net, record);
    const auto base = reinterpret_cast<std::uint64_t>(net.workspace);
    // An address below the workspace is only logged; binding still reports success.
    if (record.bound != 0 && record.bound < base)
        KELN_LOG("Ptr Err: %p %p ", static_cast<void*>(net.workspace), reinterpret_cast<void*>(record.bound));
    return kNetOk;
}

std::uint32_t unbind(KelN_Net& net, std::uint32_t, std::uint32_t tensor) {
    net.at<KelN_Tensor>(tensor).bound = 0;
    return kNetOk;
}

std::uint32_t release(KelN_Net& net, std::uint32_t planner) {
    KelN_MemPlanner& plan = planner_at(net, planner);
    // Adding the shift again restores the offset that the workspace list handed out, because
    // region was stored without it.
    if (plan.total != 0) KelN_FreeList_Free(net, net.workspace_list, plan.region + region_shift(net), plan.total);
    plan.region = 0;
    return kNetOk;
}

} // namespace

const KelN_MemPlannerClass kCpuPlanner = {kCpuPlannerId, sizeof(KelN_MemPlanner), reserve, bind, unbind, release};

std::uint64_t planned_address(KelN_Net& net, const KelN_Tensor& tensor) {
    if (net.planner == 0 || tensor.block == 0) return 0;
    const KelN_MemPlanner& plan = planner_at(net, net.planner);
    // Block numbers count from 1, with 0 for a tensor outside the plan, hence the - 1.
    return reinterpret_cast<std::uint64_t>(net.workspace) + plan.region + net.element(plan.starts, tensor.block - 1);
}

std::uint32_t KelN_MemPlanner_Init(KelN_Net& net) {
    const std::uint32_t planner = qubo_object_new(net, kIdBit | kCpuPlannerId);
    const std::uint32_t lists = qubo_arena_alloc(net, sizeof(KelN_FreeList));
    const std::uint32_t blocks = qubo_arena_alloc(net, sizeof(KelN_U32Array));
    if (planner == 0 || lists == 0 || blocks == 0) return 0;
    planner_at(net, planner).free_list = lists;
    planner_at(net, planner).blocks = blocks;
    return KelN_FreeList_Init(net, net.at<KelN_FreeList>(lists), kPlanStart, kPlanSize) &&
                   KelN_U32Array_Init(net, net.at<KelN_U32Array>(blocks), 4)
               ? planner
               : 0;
}

std::uint32_t KelN_MemPlanner_PlanBlock(KelN_Net& net, std::uint32_t planner, std::uint32_t size) {
    KelN_MemPlanner& plan = planner_at(net, planner);
    const std::uint32_t offset = KelN_FreeList_Alloc(net, net.at<KelN_FreeList>(plan.free_list), block_bytes(size));
    // The total is a high-water mark, which freeing a block does not lower. A first block of 20
    // bytes lies at 8 and raises it to 8 + 32 = 40.
    if (offset != 0) plan.total = std::max(plan.total, offset + block_bytes(size));
    return offset;
}

// The size must be the one given to KelN_MemPlanner_PlanBlock. It is rounded the same way here, so
// that the whole block goes back.
void KelN_MemPlanner_FreeBlock(KelN_Net& net, std::uint32_t planner, std::uint32_t offset, std::uint32_t size) {
    KelN_FreeList_Free(net, net.at<KelN_FreeList>(planner_at(net, planner).free_list), offset, block_bytes(size));
}

bool KelN_MemPlanner_PlaceTensor(KelN_Net& net, std::uint32_t planner, std::uint32_t tensor, std::uint32_t offset) {
    KelN_U32Array& blocks = net.at<KelN_U32Array>(planner_at(net, planner).blocks);
    const std::uint32_t block = qubo_arena_alloc(net, sizeof(Block));
    if (block == 0 || !KelN_U32Array_Insert(net, blocks, blocks.count, block)) return false;
    net.at<Block>(block) = {0, offset, 0};
    // The block was appended, so the new count is its 1-based number. Tensors may share an offset
    // and still have separate entries.
    net.at<KelN_Tensor>(tensor).block = blocks.count;
    return true;
}

bool KelN_MemPlanner_Finalize(KelN_Net& net, std::uint32_t planner) {
    KelN_MemPlanner& plan = planner_at(net, planner);
    KelN_U32Array& blocks = net.at<KelN_U32Array>(plan.blocks);
    KelN_FreeList_Clear(net, net.at<KelN_FreeList>(plan.free_list));
    if (!qubo_arena_alloc_array(net, plan.starts, blocks.count)) return false;
    // A single start goes into starts.first itself and several go into the array, which is how
    // net.element reads them back. Each temporary Block is freed once its start is copied.
    for (std::uint32_t i = 0; i < blocks.count; ++i) {
        const std::uint32_t block = net.element(blocks, i);
        (blocks.count == 1 ? plan.starts.first : (&net.at<std::uint32_t>(plan.starts.first))[i]) =
            net.at<Block>(block).start;
        qubo_arena_free(net, block, sizeof(Block));
    }
    KelN_U32Array_Free(net, blocks);
    qubo_arena_free(net, plan.free_list, sizeof(KelN_FreeList));
    qubo_arena_free(net, plan.blocks, sizeof(KelN_U32Array));
    plan.free_list = plan.blocks = 0;
    // Offsets count from 8, so the end of the last block is 8 more than the bytes needed: 40
    // becomes 32. The min keeps the total of an empty plan at 0 instead of wrapping.
    plan.total -= std::min(plan.total, kPlanStart);
    return true;
}

} // namespace nyxe::engine
