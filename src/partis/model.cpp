/*
 * Describes the portrait model that is linked into the library and hands the description out by
 * id. It joins the network's bytes, for processor and GPU, with the shapes and scaling that
 * loading and running need. Any other id yields a description without networks, which the engine's
 * start reports as kPartisNoModel.
 */
#include "partis/model.h"

#include <algorithm>

#include "partis/partis.h"

// Laid into the library by network_data.S.
extern "C" {
// Only the addresses matter: each pair marks where a part begins and ends, and its size is the
// distance between them.
extern const std::uint8_t partis_portrait_model[];
extern const std::uint8_t partis_portrait_model_end[];
extern const std::uint8_t partis_portrait_weights[];
extern const std::uint8_t partis_portrait_weights_end[];
extern const std::uint8_t partis_portrait_gpu_model[];
extern const std::uint8_t partis_portrait_gpu_model_end[];
extern const std::uint8_t partis_portrait_gpu_weights[];
extern const std::uint8_t partis_portrait_gpu_weights_end[];
}

namespace nyxe::partis {

namespace {

// Finds people near by, from the waist up.
PARTIS_ModelDesc PARTIS_ModelDesc23() {
    PARTIS_ModelDesc model;
    model.modelType = 0;
    model.inputHeight = model.inputWidth = 320;
    model.outputHeight = model.outputWidth = 320;
    model.outputChannels = 2;
    PARTIS_TensorDesc input;
    // The mean stays 0, so bytes 0 to 255 become 0 to 1. The default scale is 0 and is used as a
    // divisor, so it must be set here.
    std::fill(std::begin(input.scale), std::end(input.scale), 255.0f);
    PARTIS_TensorDesc output;
    // The default is 3 channels; the size of 320 x 320 already fits.
    output.channels = model.outputChannels;
    PARTIS_NetDesc net;
    // The spans only point at the linked bytes and own nothing.
    net.model = {partis_portrait_model, partis_portrait_model_end};
    net.weights = {partis_portrait_weights, partis_portrait_weights_end};
    net.gpuModel = {partis_portrait_gpu_model, partis_portrait_gpu_model_end};
    net.gpuWeights = {partis_portrait_gpu_weights, partis_portrait_gpu_weights_end};
    net.inputs = {input};
    net.outputs = {output};
    model.netDescs = {net};
    return model;
}

} // namespace

PARTIS_ModelDesc PARTIS_FindModel(std::int32_t model_id) {
    return model_id == kPartisPortraitModel ? PARTIS_ModelDesc23() : PARTIS_ModelDesc();
}

} // namespace nyxe::partis
