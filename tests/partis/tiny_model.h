// Models of 1 x 1 convolutions, to run the families of models that the library has no network for.
#pragma once

#include <vector>

#include "engine/layers/convolution.h"
#include "engine/writer/net_writer.h"
#include "partis/partis.h"
#include "partis/state.h"

namespace nyxe::testing {

struct Picture {
    std::uint32_t channels, side;
};

// An output mixes the channels of one input: for each of its planes a bias, then a factor for each channel.
struct Mix {
    std::uint32_t input;
    std::vector<std::vector<float>> planes;
};

class TinyModel {
public:
    TinyModel& net(const std::vector<Picture>& inputs, const std::vector<Mix>& outputs) {
        engine::NetWriter writer;
        std::vector<std::uint32_t> tensors;
        partis::PARTIS_NetDesc description;
        for (const Picture& input : inputs) {
            tensors.push_back(writer.input({{1, input.channels, input.side, input.side, 1}}));
            description.inputs.push_back(form(input));
        }
        for (const Mix& mix : outputs) {
            const auto planes = static_cast<std::uint32_t>(mix.planes.size());
            const Picture& from = inputs[mix.input];
            const std::uint32_t source = tensors[mix.input];
            const std::uint32_t target = writer.tensor();
            const std::uint32_t layer = writer.layer(engine::KelN_OpType::Conv, {&source, 1}, {&target, 1});
            auto& convolution = writer.parameters<engine::KelN_ConvLayer>(layer);
            convolution.channels = planes;
            convolution.has_bias = 1;
            std::vector<float> weights, bias;
            for (const std::vector<float>& plane : mix.planes) {
                bias.push_back(plane[0]);
                weights.insert(weights.end(), plane.begin() + 1, plane.end());
            }
            writer.constant(layer, {{planes, from.channels, 1, 1, 1}}, weights.data());
            writer.constant(layer, {{1, planes, 1, 1, 1}}, bias.data());
            writer.output(target);
            description.outputs.push_back(form({planes, from.side}));
        }
        models_.push_back(std::make_unique<engine::Model>(writer.finish()));
        description.model = models_.back()->image;
        description.weights = models_.back()->weights;
        description_.netDescs.push_back(description);
        return *this;
    }

    partis::PARTIS_NetDesc& last() { return description_.netDescs.back(); }

    std::unique_ptr<PARTIS_Engine> start(std::uint32_t type, std::int32_t id, std::uint32_t side,
                                         std::uint32_t classes) {
        description_.modelType = type;
        description_.inputWidth = description_.inputHeight = side;
        description_.outputWidth = description_.outputHeight = side;
        description_.outputChannels = classes;
        auto engine = std::make_unique<PARTIS_Engine>(nullptr, id, description_);
        EXPECT_EQ(engine->start(), 0);
        return engine;
    }

private:
    static partis::PARTIS_TensorDesc form(const Picture& picture) {
        partis::PARTIS_TensorDesc tensor;
        tensor.width = tensor.height = picture.side;
        tensor.channels = picture.channels;
        std::fill(std::begin(tensor.scale), std::end(tensor.scale), 255.0f);
        return tensor;
    }

    std::vector<std::unique_ptr<engine::Model>> models_;
    partis::PARTIS_ModelDesc description_;
};

} // namespace nyxe::testing
