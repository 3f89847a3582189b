// Buffers of callers whose rows, pixels and planes are longer than what is in them.
#pragma once

#include "engine/one_layer.h"

namespace nyxe::engine::testing {

struct BufferForm {
    std::uint32_t type, layout;
    std::uint32_t alignment[4]; // of the distances between neighbours, the innermost first
    bool batches_follow = false;

    // The processor writes batches of planar floats without a step between them.
    BufferForm written_by(std::uint32_t runner) const {
        BufferForm result = *this;
        result.batches_follow = runner == kRunnerCpu && type == kF32 && layout == kPlanar;
        return result;
    }
};

// Distances between the neighbours of each axis, and what follows the last batch.
struct BufferSteps {
    std::size_t of[5], all = 1;

    BufferSteps(const Shape& shape, const BufferForm& form) {
        const bool interleaved = form.layout == kInterleaved || form.layout == kInterleaved5D;
        const bool deep = form.layout == kPlanar5D || form.layout == kInterleaved5D;
        const std::uint32_t* alignment = form.alignment;
        for (const int axis : interleaved ? std::array{kC, kW, kH, kD, kN} : std::array{kW, kH, kD, kC, kN}) {
            of[axis] = all;
            all *= shape[static_cast<std::size_t>(axis)];
            if (axis == kN || (axis == kD && !deep) || (axis == kC && form.batches_follow)) continue;
            all = (all + *alignment - 1) / *alignment * *alignment;
            ++alignment;
        }
    }
};

// The first of each lies as the net's tensors do.
inline const std::vector<BufferForm> kFlatBuffers = {{kF32, kPlanar, {1, 1, 1, 1}},
                                                     {kF32, kPlanar, {8, 3, 7, 1}},
                                                     {kF32, kInterleaved, {4, 6, 5, 1}},
                                                     {kU8, kPlanar, {16, 1, 1, 1}},
                                                     {kU8, kInterleaved, {1, 8, 1, 1}}};
inline const std::vector<BufferForm> kDeepBuffers = {
    {kF32, kPlanar5D, {1, 1, 1, 1}}, {kF32, kPlanar5D, {8, 3, 5, 7}}, {kF32, kInterleaved5D, {4, 6, 5, 7}}};

// Those that the GPU takes too: the others would have two meanings there.
inline std::vector<BufferForm> for_gpu(std::vector<BufferForm> forms) {
    for (BufferForm& form : forms) {
        if (form.layout == kPlanar) form.alignment[2] = 1;
        if (form.layout == kPlanar5D) form.alignment[3] = 1;
    }
    return forms;
}

constexpr int kGap = 99;

// Small whole numbers from `first` on, times a factor, each in its place, and kGap between them.
template <class T>
std::vector<std::uint8_t> caller_buffer(const Shape& shape, const BufferForm& form, std::size_t first,
                                        std::size_t factor) {
    const BufferSteps step(shape, form);
    std::vector<T> buffer(step.all, T{kGap});
    std::size_t i = first;
    for (std::size_t n = 0; n < shape[kN]; ++n)
        for (std::size_t c = 0; c < shape[kC]; ++c)
            for (std::size_t d = 0; d < shape[kD]; ++d)
                for (std::size_t h = 0; h < shape[kH]; ++h)
                    for (std::size_t w = 0; w < shape[kW]; ++w)
                        buffer[n * step.of[kN] + c * step.of[kC] + h * step.of[kH] + w * step.of[kW] +
                               d * step.of[kD]] = static_cast<T>(i++ % 97 * factor);
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(buffer.data());
    return {bytes, bytes + buffer.size() * sizeof(T)};
}

inline std::vector<std::uint8_t> caller_buffer(const Shape& shape, const BufferForm& form, std::size_t first,
                                               std::size_t factor = 1) {
    return form.type == kF32 ? caller_buffer<float>(shape, form, first, factor)
                             : caller_buffer<std::uint8_t>(shape, form, first, factor);
}

// One net, which adds its input to itself, takes and gives buffers of all forms, one after the other. None may change
// what it only reads, now or later, nor write between the rows of its output.
inline void check_caller_buffers(std::uint32_t runner, const Shape& shape, std::uint32_t layout,
                                 const std::vector<BufferForm>& forms) {
    NetWriter writer(runner);
    const std::uint32_t in = writer.input({shape, kF32, layout}), out = writer.tensor({.layout = layout});
    const std::uint32_t twice[] = {in, in};
    writer.layer(KelN_OpType::Eltwise, twice, {&out, 1});
    writer.output(out);
    LoadedNet net(writer.finish());
    ASSERT_EQ(net.create(), kNetOk);
    std::vector<std::vector<std::uint8_t>> inputs;
    for (std::size_t i = 0; i < forms.size(); ++i) inputs.push_back(caller_buffer(shape, forms[i], i));
    for (std::size_t i = 0; i < forms.size(); ++i)
        for (std::size_t k = 0; k < forms.size(); ++k) {
            const BufferForm result = forms[k].written_by(runner);
            if (result.layout == kInterleaved5D) continue; // which no output has
            SCOPED_TRACE(::testing::Message() << "form " << i << " to " << k);
            qubo_set_input_data_type(net.get(), 0, forms[i].type);
            qubo_set_input_layout(net.get(), 0, forms[i].layout);
            qubo_set_input_shape4d(net.get(), 0, forms[i].alignment);
            qubo_set_input_data(net.get(), 0, inputs[i].data());
            const std::vector<std::uint8_t> expected = caller_buffer(shape, result, i, 2);
            std::vector<std::uint8_t> given(expected.size());
            const float gap = kGap;
            for (std::size_t at = 0; at < given.size(); at += element_size(result.type))
                result.type == kF32 ? void(std::memcpy(&given[at], &gap, sizeof gap)) : void(given[at] = kGap);
            qubo_set_output_data_type(net.get(), 0, result.type);
            qubo_set_output_layout(net.get(), 0, result.layout);
            qubo_set_output_shape4d(net.get(), 0, result.alignment);
            qubo_set_output_data(net.get(), 0, given.data());
            ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
            EXPECT_EQ(given, expected);
            for (std::size_t read = 0; read <= i; ++read)
                EXPECT_EQ(inputs[read], caller_buffer(shape, forms[read], read)) << "input " << read << " has changed";
        }
}

} // namespace nyxe::engine::testing
