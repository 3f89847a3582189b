// Small nets on the signal processor's stand-in.
#pragma once

#include <gtest/gtest.h>

#include "cdsprpc/cdsprpc_test.h"
#include "engine/one_layer.h"
#include "qubo/qubo_test.h"

namespace nyxe::engine::testing {

// The stand-in runs the processor's models, once they are marked as the signal processor's.
inline Model for_dsp(Model model) {
    header(model).runner_type = kRunnerDsp;
    return model;
}

// Every output is an input without its negative values.
inline Model positive_parts(const TensorForm& form, std::uint32_t inputs = 1, std::uint32_t outputs = 1) {
    NetWriter writer;
    std::vector<std::uint32_t> from;
    for (std::uint32_t i = 0; i < inputs; ++i) from.push_back(writer.input(form));
    for (std::uint32_t i = 0; i < outputs; ++i) {
        const std::uint32_t to = writer.tensor(form);
        writer.layer(KelN_OpType::ReLU, {&from[i % inputs], 1}, {&to, 1});
        writer.output(to);
    }
    return writer.finish();
}

} // namespace nyxe::engine::testing
