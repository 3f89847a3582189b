// A small net for every operator that this processor runs, with the parameters that its layer has by default.
#pragma once

#include <optional>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/writer/net_writer.h"

namespace nyxe::engine::testing {

// Empty when the writer refuses the layer with so many inputs.
inline std::optional<Model> one_layer_model(KelN_OpType type, std::uint32_t inputs, std::uint32_t channels,
                                            std::uint32_t element, std::uint32_t layout,
                                            std::uint32_t runner = kRunnerCpu) {
    // The writer refuses by throwing std::runtime_error, which becomes an empty result; any other
    // exception goes on to the caller.
    try {
        NetWriter writer(runner, false, 1 << 16);
        TensorForm form{{1, channels, 6, 8, 1}, element, layout};
        std::vector<std::uint32_t> from;
        for (std::uint32_t i = 0; i < inputs; ++i) from.push_back(writer.input(form));
        const std::uint32_t to = writer.tensor({{1, 1, 1, 1, 1}, element, layout});
        const std::uint32_t layer = writer.layer(type, from, {&to, 1});
        // 512 numbers fill one constant of 8 * 8 * 8. Every layer gets three of them, whether its
        // operator reads them or not.
        const std::vector<float> numbers(512, 0.5f);
        for (int i = 0; i < 3; ++i) writer.constant(layer, {{8, 8, 8, 1, 1}}, numbers.data());
        writer.output(to);
        return writer.finish();
    } catch (const std::runtime_error&) {
        return {};
    }
}

// Tries each layer class with one to three inputs, three channel counts, two element types and two
// layouts, up to 36 models. Combinations that the writer refuses are left out silently, so a class
// may contribute fewer models or none.
inline std::vector<Model> every_operator() {
    std::vector<Model> all;
    const auto add = [&](KelN_OpType type, std::uint32_t inputs, std::uint32_t channels) {
        for (const std::uint32_t element : {kF32, kU8})
            for (const std::uint32_t layout : {kPlanar, kPlanar5D})
                if (auto model = one_layer_model(type, inputs, channels, element, layout))
                    all.push_back(std::move(*model));
    };
    // Input and Output are passed over, since `one_layer_model` already gives each net its own
    // ends.
    for (const KelN_LayerClass& layer : all_layer_classes())
        for (std::uint32_t inputs = 1; inputs <= 3; ++inputs)
            for (const std::uint32_t channels : {1, 2, 4})
                if (layer.type != KelN_OpType::Input && layer.type != KelN_OpType::Output)
                    add(layer.type, inputs, channels);
    return all;
}

} // namespace nyxe::engine::testing
