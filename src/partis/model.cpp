#include "partis/model.h"

#include <algorithm>

#include "partis/partis.h"

namespace nyxe {

namespace {

// Finds people in the middle distance as well as faces near by.
PARTIS_ModelDesc PARTIS_ModelDesc23() {
    PARTIS_ModelDesc model;
    model.modelType = 0;
    model.inputHeight = model.inputWidth = 320;
    model.outputHeight = model.outputWidth = 320;
    model.outputChannels = 2;
    PARTIS_TensorDesc input;
    std::fill(std::begin(input.scale), std::end(input.scale), 255.0f);
    PARTIS_TensorDesc output;
    output.channels = model.outputChannels;
    PARTIS_NetDesc net;
    net.inputs = {input};
    net.outputs = {output};
    model.netDescs = {net};
    return model;
}

} // namespace

PARTIS_ModelDesc PARTIS_FindModel(std::int32_t model_id) {
    return model_id == kPartisPortraitModel ? PARTIS_ModelDesc23() : PARTIS_ModelDesc();
}

} // namespace nyxe
