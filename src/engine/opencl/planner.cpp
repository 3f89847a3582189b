/*
 * Decides which tensors of a GPU net can share a block of memory, then makes that memory and hands
 * it out. plan_gpu_memory walks the layers twice, gives output tensors block numbers and stores
 * the blocks' extents in the net's image. The functions behind kOpenClPlanner work from such a
 * record: reserve fills the GPU net's `blocks` in its order, bind points a tensor at its block,
 * and release empties the list. reserve has to come before bind, which passes over numbers beyond
 * the blocks it finds.
 */
#include "engine/opencl/planner.h"

#include <algorithm>
#include <map>
#include <vector>

#include "engine/core/memory.h"
#include "engine/core/net.h"
#include "engine/opencl/gpu_net.h"
#include "engine/opencl/long_form.h"

namespace nyxe::engine {
namespace {

KelN_CL_MemPlanner& plan_of(KelN_Net& net, std::uint32_t planner) { return net.at<KelN_CL_MemPlanner>(planner); }

std::uint32_t release(KelN_Net& net, std::uint32_t) {
    gpu_of(net).blocks.clear();
    return kNetOk;
}

// What a block must have room for.
struct Room {
    std::uint32_t type = kF32;
    std::uint32_t width = 0, height = 0, planes = 0;
    std::uint64_t elements = 0; // of the largest tensor

    // The extents are maxima taken one by one, while `elements` is that of the largest single
    // tensor. Before any padding, 100 x 10 x 4 and then 20 x 50 x 4 leave 100 x 50 x 4 as extents,
    // but 4000 elements rather than 20000.
    void hold(std::uint32_t w, std::uint32_t h, std::uint32_t count) {
        width = std::max(width, w);
        height = std::max(height, h);
        planes = std::max(planes, count);
        elements = std::max(elements, size_product(plane_elements(w, h), count));
    }
};

std::vector<Room> described_rooms(KelN_Net& net, const KelN_U32Array& blocks) {
    std::vector<Room> rooms(blocks.count);
    for (std::uint32_t i = 0; i < blocks.count; ++i) {
        const KelN_Tensor& block = net.at<KelN_Tensor>(net.element(blocks, i));
        rooms[i].type = block.type;
        rooms[i].hold(block.shape[kW], block.shape[kH], block.shape[kC]);
    }
    return rooms;
}

// The writer of a map knew other distances between planes, so every tensor is asked what it may grow to.
std::vector<Room> mapped_rooms(KelN_Net& net, const KelN_U32Array& blocks) {
    std::vector<Room> rooms(blocks.count);
    const auto hold = [](Room& room, const KelN_Tensor& tensor, std::uint32_t w, std::uint32_t h, std::uint32_t count) {
        room.hold(std::max(tensor.alignment[kStorageWidth], w), std::max(tensor.alignment[kStorageHeight], h),
                  std::max(tensor.alignment[kStorageDepth], count));
    };
    for (std::uint32_t i = 0; i < blocks.count; ++i) {
        const KelN_Tensor& block = net.at<KelN_CL_MappedBlock>(net.element(blocks, i)).description;
        rooms[i].type = block.type;
        hold(rooms[i], block, 1, 1, 1);
    }
    for (std::uint32_t i = 0; i < net.tensors.count; ++i) {
        const KelN_Tensor& tensor = net.at<KelN_Tensor>(net.element(net.tensors, i));
        // Numbers count from 1, so block n is rooms[n - 1]. A tensor with number 0 has no block
        // and adds nothing.
        const std::uint32_t number = block_number(net, tensor);
        if (number != 0 && number <= rooms.size())
            hold(rooms[number - 1], tensor, tensor.shape[kW], tensor.shape[kH], planes(tensor));
    }
    return rooms;
}

std::uint32_t reserve(KelN_Net& net, std::uint32_t planner) {
    GpuNet& gpu = gpu_of(net);
    const KelN_U32Array& blocks = plan_of(net, planner).blocks;
    for (const Room& room : has_long_form(net) ? mapped_rooms(net, blocks) : described_rooms(net, blocks)) {
        // The entry goes in before its memory is checked, so on failure release drops it together
        // with those made before it.
        gpu.blocks.push_back(gpu.tensor_memory(room.type, room.width, room.height, room.planes, room.elements));
        if (gpu.blocks.back().memory) continue;
        release(net, planner);
        return kNetTooSmall;
    }
    return kNetOk;
}

std::uint32_t bind(KelN_Net& net, std::uint32_t, std::uint32_t tensor) {
    KelN_Tensor& record = net.at<KelN_Tensor>(tensor);
    GpuNet& gpu = gpu_of(net);
    const std::uint32_t number = block_number(net, record);
    // The tensor keeps the address of the list's entry, so the entries must stay where they are
    // while tensors are bound.
    if (number != 0 && number <= gpu.blocks.size())
        record.bound = reinterpret_cast<std::uint64_t>(&gpu.blocks[number - 1]);
    return kNetOk;
}

std::uint32_t unbind(KelN_Net& net, std::uint32_t, std::uint32_t tensor) {
    net.at<KelN_Tensor>(tensor).bound = 0;
    return kNetOk;
}

// What a block must be like to hold several tensors in turn.
struct Block {
    std::uint32_t type;
    std::uint64_t width, height, planes;
    std::uint32_t last_user = 0; // the number of the layer that uses it last

    explicit Block(const KelN_Tensor& tensor)
        : type(tensor.type), width(row_elements(tensor.shape[kW])), height(tensor.shape[kH]),
          planes(engine::planes(tensor)) {}

    std::uint64_t elements() const { return width * height * planes; }
    // Extents grow separately, so the result can exceed both: 64 x 8 x 1 with 8 x 64 x 1 gives 64
    // x 64 x 1, 4096 elements where each had 512.
    Block joined(const Block& other) const {
        Block all = *this;
        all.width = std::max(width, other.width);
        all.height = std::max(height, other.height);
        all.planes = std::max(planes, other.planes);
        return all;
    }
};

// The free block that grows least, unless a new one would take less.
std::size_t choose(const std::vector<Block>& blocks, const Block& wanted, std::uint32_t layer) {
    std::size_t best = blocks.size();
    // Starting from the cost of a new block lets a new one win a tie. A free block of 64 x 32 x 8
    // would grow by 16384 for a tensor of 32 x 32 x 16, which takes 16384 by itself, so the result
    // is blocks.size().
    std::uint64_t least = wanted.elements();
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        // A block whose last user is this very layer still counts as taken: the layer may read it
        // while it writes, and its other outputs must not land there either.
        if (blocks[i].last_user >= layer || blocks[i].type != wanted.type) continue;
        const std::uint64_t growth = blocks[i].joined(wanted).elements() - blocks[i].elements();
        if (growth >= least) continue;
        least = growth;
        best = i;
    }
    return best;
}

} // namespace

const KelN_MemPlannerClass kOpenClPlanner = {kOpenClPlannerId, sizeof(KelN_CL_MemPlanner), reserve, bind, unbind,
                                             release};

bool plan_gpu_memory(KelN_Net& net) {
    // Keyed by the addresses of the records, which must not move until the second walk is over.
    // The plan's own records are made after that.
    std::map<const KelN_Tensor*, std::uint32_t> last_use; // numbers of layers, from 1 on
    std::uint32_t number = 0;
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        ++number;
        // Later layers overwrite the number, so the last reader's stays. An output that nothing
        // reads keeps the number of its writer, and its block is free from the next layer on.
        for (std::uint32_t i = 0; i < call.outputs(); ++i) last_use[&call.output(i)] = number;
        for (std::uint32_t i = 0; i < call.inputs(); ++i) last_use[&call.input(i)] = number;
        return kNetOk;
    });
    std::vector<Block> blocks;
    number = 0;
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        ++number;
        for (std::uint32_t i = 0; i < call.outputs(); ++i) {
            KelN_Tensor& tensor = call.output(i);
            const Block wanted(tensor);
            const std::size_t chosen = choose(blocks, wanted, number);
            if (chosen == blocks.size()) blocks.push_back(wanted);
            blocks[chosen] = blocks[chosen].joined(wanted);
            blocks[chosen].last_user = last_use[&tensor];
            tensor.block = static_cast<std::uint32_t>(chosen) + 1;
        }
        return kNetOk;
    });

    net.planner = qubo_arena_alloc(net, sizeof(KelN_CL_MemPlanner));
    if (net.planner == 0) return false;
    plan_of(net, net.planner) = {kIdBit | kOpenClPlannerId, {}, {}};
    if (!KelN_U32Array_Init(net, plan_of(net, net.planner).blocks, static_cast<std::uint32_t>(blocks.size())))
        return false;
    for (const Block& block : blocks) {
        const std::uint32_t record = qubo_tensor_new(net);
        if (record == 0) return false;
        KelN_Tensor& tensor = net.at<KelN_Tensor>(record);
        tensor.type = block.type;
        // described_rooms reads the extents back from these same places.
        tensor.shape[kC] = static_cast<std::uint32_t>(block.planes);
        tensor.shape[kH] = static_cast<std::uint32_t>(block.height);
        tensor.shape[kW] = static_cast<std::uint32_t>(block.width);
        KelN_U32Array& list = plan_of(net, net.planner).blocks;
        // Appended in order, so that the block with number n is element n - 1 of the list.
        if (!KelN_U32Array_Insert(net, list, list.count, record)) return false;
    }
    return true;
}

} // namespace nyxe::engine
