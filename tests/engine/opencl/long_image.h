// An image of this engine's writer in the form of others: with a map of blocks, and environments with room for all that
// they can say.
#pragma once

#include "engine/core/net.h"
#include "engine/one_layer.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/planner.h"

namespace nyxe::engine::testing {

// Works by appending: new records go to the end, and offsets inside the image are then turned to
// them. Old records stay where they are, unused.
inline Model in_long_form(Model model) {
    // Appends zeroed bytes, rounded up to a multiple of 8, and returns their offset. Growth may
    // move the image, so references taken before a call are invalid after it; keep offsets
    // instead.
    const auto add = [&](std::size_t bytes) {
        const std::size_t offset = model.image.size();
        model.image.resize(offset + (bytes + 7) / 8 * 8);
        return static_cast<std::uint32_t>(offset);
    };
    const auto plan = [&]() -> KelN_CL_MemPlanner& {
        return header(model).at<KelN_CL_MemPlanner>(header(model).planner);
    };
    std::vector<std::uint32_t> layers;
    // The layers are collected first, because appending during the walk could move the image under
    // it.
    for_all_layers(header(model), [&](const LayerCall& call) -> std::uint32_t {
        layers.push_back(call.offset);
        return kNetOk;
    });
    for (const std::uint32_t layer : layers) {
        const std::uint32_t id = find_environment_class(LayerCall{header(model), layer})->id;
        const std::uint32_t made = add(find_long_environment(id)->size);
        header(model).at<std::uint32_t>(made) = kIdBit | id;
        header(model).at<KelN_Layer>(layer).environment = made;
    }
    for (std::uint32_t i = 0; i < plan().blocks.count; ++i) {
        const std::uint32_t made = add(sizeof(KelN_CL_MappedBlock));
        std::uint32_t& block = (&header(model).at<std::uint32_t>(plan().blocks.values))[i];
        header(model).at<KelN_CL_MappedBlock>(made).description = header(model).at<KelN_Tensor>(block);
        block = made;
    }
    const std::uint32_t count = header(model).tensors.count, map = add(4 * std::size_t{count});
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t number = add(4);
        KelN_Net& net = header(model);
        KelN_Tensor& tensor = net.at<KelN_Tensor>(net.element(net.tensors, i));
        // A tensor's block number counts from 1, the map's from 0. If tensor 2 stood in block 1,
        // its number becomes 0 and tensor.block becomes 3, its own place in the map.
        net.at<std::uint32_t>(number) = tensor.block - 1;
        (&net.at<std::uint32_t>(map))[i] = number;
        tensor.block = i + 1;
    }
    plan().map = {count, count, map};
    const std::uint32_t end = add(64);
    header(model).first_free = end;
    // Set after the last add, so that it covers all that was appended.
    header(model).image_size = static_cast<std::uint32_t>(model.image.size());
    return model;
}

} // namespace nyxe::engine::testing
