// The engine behind the handle.
#pragma once

#include <memory>
#include <vector>

#include "partis/memory.h"
#include "partis/model.h"
#include "partis/net.h"

namespace nyxe {

struct PARTIS_Engine : partis::PARTIS_ModelDesc {
    PARTIS_Engine(void* memory_manager, std::int32_t id, partis::PARTIS_ModelDesc model);

    std::size_t input_pixels() const { return std::size_t{inputHeight} * inputWidth; }
    std::size_t output_pixels() const { return std::size_t{outputHeight} * outputWidth; }

    // Loads the networks and takes the buffers that the family needs.
    std::int32_t start();

    std::int32_t modelId;
    void* memMgr;
    std::vector<std::unique_ptr<partis::PARTIS_Net>> nets;

    // Masks that go into the network beside the picture. The first carries a result to the next picture.
    Buffer<std::uint8_t> maskA, maskB, maskImage;
    std::vector<__tag_rect> instances; // people whose edges are refined; nothing fills it yet

    // Instance models: the classes of each cell, a mask for each cell, and how many masks the last run kept.
    Buffer<float> workOut0, workOut1;
    std::uint32_t instanceCount = 0;

    // Smoothing in time, for moving pictures.
    bool firstFrame = true;
    bool smoothEnabled = false;
    Buffer<std::uint8_t> prevMask;
};

} // namespace nyxe
