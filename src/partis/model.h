// What the module knows of a model: its family, its networks, and how pictures go in.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace nyxe::partis {

struct PARTIS_TensorDesc {
    static constexpr int kMostChannels = 5; // a picture and two masks

    std::uint32_t height = 320, width = 320, channels = 3;
    // A byte goes in as (byte - mean) / scale.
    float mean[kMostChannels] = {};
    float scale[kMostChannels] = {};
    bool isProbability = false; // of an output: no soft-max is needed
    bool rawInput = false;      // of an input: the network takes the bytes as they are
    double quantScale = 1;
    double zeroPoint = 0;

    std::size_t pixels() const { return std::size_t{height} * width; }
    std::size_t size() const { return pixels() * channels; }
};

inline int width_of(const PARTIS_TensorDesc& tensor) { return static_cast<int>(tensor.width); }
inline int height_of(const PARTIS_TensorDesc& tensor) { return static_cast<int>(tensor.height); }

// A network in memory, or in two files under "data/" of the working directory.
struct PARTIS_NetDesc {
    std::span<const std::uint8_t> model, weights;
    const char* modelFile = nullptr;
    const char* weightsFile = nullptr;
    std::span<const std::uint8_t> gpuModel, gpuWeights; // the same for a GPU, which goes first where there is one
    std::vector<PARTIS_TensorDesc> inputs, outputs;
    bool quantized = false; // inputs and outputs have 8 bits
};

struct PARTIS_ModelDesc {
    std::uint32_t modelType = 20; // the family, which decides how the model runs; 20 is none
    std::uint32_t inputHeight = 0, inputWidth = 0;
    std::uint32_t outputHeight = 0, outputWidth = 0, outputChannels = 0;
    std::vector<PARTIS_NetDesc> netDescs;
};

// Without networks for a model that the library does not contain.
PARTIS_ModelDesc PARTIS_FindModel(std::int32_t model_id);

} // namespace nyxe::partis
