/*
 * Rewrites a net of floats as one that computes in bytes where it can, with steps and zero points
 * from measured ranges. Quantiser walks through the source's layers and writes each anew in bytes
 * or in floats, while two maps remember which new tensors stand for a source tensor in either
 * form. If a layer needs the form that is lacking, a conversion is written before it. For a layer
 * in bytes, add() copies the parameters, and convert() then replaces those that depend on scales
 * and adds integer constants and multipliers.
 */
#include "netrun/quantise.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "engine/core/catalogue.h"
#include "engine/core/net.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/resampling.h"
#include "netpack/fixed_point.h"
#include "netrun/byte_weights.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

constexpr std::uint32_t kPerChannel = 2; // layout of constants

// Layers that only move bytes or choose among them; their output keeps the input's scale.
bool keeps_scale(Op type) {
    // A byte means the same behind such a layer as before it, whatever range was measured for the
    // output.
    constexpr Op kKeeps[] = {
        Op::Pooling, Op::Reshape, Op::Flatten,        Op::Copy,           Op::Slice,
        Op::Crop,    Op::Permute, Op::ChannelShuffle, Op::ResizeBilinear, Op::ResizeNearestNeighbor,
        Op::UpSample};
    return std::find(std::begin(kKeeps), std::end(kKeeps), type) != std::end(kKeeps);
}

// Layers that are as good in bytes as in floats take what they get.
bool follows_input(Op type) {
    return keeps_scale(type) || type == Op::ReLU || type == Op::Sigmoid || type == Op::TanH || type == Op::HardSwish;
}

class Quantiser {
public:
    // The image is copied into words of eight bytes, with the size rounded up so that 13 bytes
    // take 2 words. KelN_Net is read in place there, and a vector of bytes would not promise its
    // alignment.
    Quantiser(const PackedNet& floats, const std::vector<Range>& ranges)
        : source_(floats), image_((source_.model.image.size() + 7) / 8) {
        std::memcpy(image_.data(), source_.model.image.data(), source_.model.image.size());
        net_->weights = source_.model.weights.data() - 8;
        // `ranges` follows the order of the tensors in the image, as NetRun::measure writes it;
        // at() throws if it is too short.
        for (std::uint32_t i = 0; i < net_->tensors.count; ++i) ranges_[net_->element(net_->tensors, i)] = ranges.at(i);
    }

    PackedNet run() {
        // Layers have to come in the order of computation, so that the inputs of each one already
        // have a form. An output takes the byte form if there is one, which saves a conversion.
        for_all_layers(*net_, [&](const LayerCall& call) -> std::uint32_t {
            const Op type = find_layer_class(call)->type;
            if (type == Op::Input)
                add_input(call.output());
            else if (type == Op::Output)
                writer_.output(is_in_bytes(call.input()) ? as_bytes(call.input()) : as_floats(call.input()));
            else if (is_for_bytes(call, type))
                add(call, type);
            else
                add_in_floats(call, type);
            return kNetOk;
        });
        return {writer_.finish(), source_.inputs, source_.outputs};
    }

private:
    // The place of a tensor in the source's image, which is the key of ranges_, bytes_ and
    // floats_.
    std::uint32_t offset(const KelN_Tensor& tensor) const { return net_->offset_of(&tensor); }

    static TensorForm float_form(const KelN_Tensor& tensor) {
        TensorForm result{{}, tensor.type, tensor.layout};
        std::copy_n(tensor.shape, 5, result.shape.begin());
        return result;
    }

    TensorForm form(const KelN_Tensor& tensor) {
        const Scale scale(ranges_[offset(tensor)]);
        TensorForm result = float_form(tensor);
        result.type = kU8;
        result.scale = scale.step;
        result.zero_point = scale.zero;
        return result;
    }

    // Asks for an entry and not for its value, so bytes_ must not be indexed for a tensor that
    // gets no byte form.
    bool is_in_bytes(const KelN_Tensor& tensor) const { return bytes_.count(offset(tensor)) != 0; }

    // A tensor of the source in one of its two forms, made from the other where a layer needs both.
    std::uint32_t as_floats(const KelN_Tensor& tensor) {
        // 0 means not made yet. as_floats() and as_bytes() call each other for the form that
        // exists, so a tensor needs one of the two beforehand. The reference stays valid
        // meanwhile, because a std::map does not move its elements when it grows.
        std::uint32_t& made = floats_[offset(tensor)];
        if (made == 0) {
            made = writer_.tensor(float_form(tensor));
            const std::uint32_t in = as_bytes(tensor);
            writer_.layer(Op::Dequantize, {&in, 1}, {&made, 1});
        }
        return made;
    }

    std::uint32_t as_bytes(const KelN_Tensor& tensor) {
        std::uint32_t& made = bytes_[offset(tensor)];
        if (made == 0) {
            const TensorForm out = form(tensor);
            const std::uint32_t in = as_floats(tensor), steps = writer_.tensor(float_form(tensor));
            made = writer_.tensor(out);
            // Half a step more, because the fraction is cut off.
            const std::uint32_t channels = tensor.shape[kC], scale = writer_.layer(Op::Scale, {&in, 1}, {&steps, 1});
            // With a scale of 0.5 and a zero point of 10, 3.3 becomes 3.3 * 2 + 10.5 = 17.1, and
            // cutting gives 17, the nearest byte. The factors are all equal but are written once
            // for each channel.
            const std::vector<float> factors(channels, 1 / out.scale),
                addends(channels, static_cast<float>(out.zero_point) + 0.5f);
            for (const auto* values : {&factors, &addends})
                writer_.constant(scale, {{1, channels, 1, 1, 1}, kF32, kPerChannel}, values->data());
            // Packed rows as wide as those of all tensors of bytes.
            writer_.tensor_at(made).alignment[kN] = 8;
            // The values are in steps already, so the multiplier must not change them.
            writer_.parameters<KelN_FixPointLayer>(writer_.layer(Op::FixPoint, {&steps, 1}, {&made, 1})).multiplier = 1;
        }
        return made;
    }

    // Writes conversion layers if the tensor has no byte form yet. In convert() that does not
    // happen, because add() has made the byte forms of inputs and outputs by then.
    const KelN_Tensor& bytes(const KelN_Tensor& tensor) { return writer_.tensor_at(as_bytes(tensor)); }

    void add_input(const KelN_Tensor& tensor) {
        // Five-dimensional inputs stay in floats, as layers with such outputs do.
        const bool deep = tensor.layout == kPlanar5D;
        (deep ? floats_ : bytes_)[offset(tensor)] = writer_.input(deep ? float_form(tensor) : form(tensor));
    }

    std::uint32_t add_layer(const LayerCall& call, Op type, const std::vector<std::uint32_t>& inputs,
                            const std::vector<std::uint32_t>& outputs) {
        const std::uint32_t layer = writer_.layer(type, inputs, outputs);
        // Copies what follows the common KelN_Layer part, which stays as the writer made it.
        // Settings meant for floats come along, so convert() has to run after this.
        const std::size_t size = find_layer_class(type)->object_size - sizeof(KelN_Layer);
        std::memcpy(&writer_.parameters<std::uint8_t>(layer) + sizeof(KelN_Layer),
                    &call.layer<std::uint8_t>() + sizeof(KelN_Layer), size);
        return layer;
    }

    // A layer as it is in the source, between two conversions if its neighbours take bytes.
    void add_in_floats(const LayerCall& call, Op type) {
        std::vector<std::uint32_t> inputs, outputs;
        // Any conversions are written here, ahead of the layer that reads their results.
        for (std::uint32_t i = 0; i < call.inputs(); ++i) inputs.push_back(as_floats(call.input(i)));
        for (std::uint32_t i = 0; i < call.outputs(); ++i)
            outputs.push_back(floats_[offset(call.output(i))] = writer_.tensor(float_form(call.output(i))));
        const std::uint32_t layer = add_layer(call, type, inputs, outputs);
        for (std::uint32_t i = 0; i < call.constants(); ++i) {
            TensorForm form = float_form(call.constant(i));
            // Also sets `form` to the shape and layout that belong to the plain order.
            const std::vector<float> values = plain_constant(call, i, form);
            writer_.constant(layer, form, values.data());
        }
    }

    void add(const LayerCall& call, Op type) {
        std::vector<std::uint32_t> inputs, outputs;
        for (std::uint32_t i = 0; i < call.inputs(); ++i) inputs.push_back(as_bytes(call.input(i)));
        for (std::uint32_t i = 0; i < call.outputs(); ++i) {
            TensorForm output = form(call.output(i));
            // A pooling whose input has steps of 0.5 gives steps of 0.5, even if the range of its
            // output would ask for 0.4.
            if (keeps_scale(type)) {
                output.scale = bytes(call.input()).scale;
                output.zero_point = bytes(call.input()).zero_point;
            }
            outputs.push_back(bytes_[offset(call.output(i))] = writer_.tensor(output));
        }
        const std::uint32_t layer = add_layer(call, type, inputs, outputs);
        // Comes last: it overwrites copied parameters and reads the scales of the outputs made
        // above.
        convert(call, type, layer);
    }

    // Heavy layers take bytes wherever they can, others when they get some.
    bool is_for_bytes(const LayerCall& call, Op type) const {
        // Five-dimensional outputs and the layers that the source lists as precise stay in floats.
        if (call.output().layout == kPlanar5D || source_.precise.count(call.offset) != 0) return false;
        bool gets_some = type == Op::Conv || type == Op::DeConv || type == Op::InnerProduct;
        // One input in bytes is enough; add() then converts the others.
        for (std::uint32_t i = 0; i < call.inputs(); ++i) gets_some = gets_some || is_in_bytes(call.input(i));
        return gets_some && (follows_input(type) || has_byte_form(call, type));
    }

    // Whether convert() knows the layer.
    static bool has_byte_form(const LayerCall& call, Op type) {
        // An activation with slopes needs floats.
        const auto activation = [&]() -> std::uint32_t {
            switch (type) {
            case Op::Conv: return call.layer<KelN_ConvLayer>().activation;
            case Op::DeConv: {
                // The field is an array in this layer, so its bytes are copied into a whole code.
                std::uint32_t code;
                std::memcpy(&code, call.layer<KelN_DeConvLayer>().activation, sizeof code);
                return code;
            }
            case Op::InnerProduct: return call.layer<KelN_InnerProductLayer>().activation;
            case Op::Eltwise: return call.layer<KelN_EltwiseLayer>().activation;
            case Op::Concat: return call.layer<KelN_ConcatLayer>().activation;
            default: return 0;
            }
        };
        // Types without such a field give 0 and pass.
        if (activation() > kRelu6Activation) return false;
        switch (type) {
        case Op::Conv: return call.inputs() == 1;
        case Op::Eltwise:
            // Ten is the length of the array that add_multipliers() fills.
            return call.constants() == 0 && call.inputs() <= 10 &&
                   call.layer<KelN_EltwiseLayer>().method != KelN_EltwiseLayer::kMaximum;
        case Op::Concat: return call.constants() == 0 && call.inputs() <= 10;
        case Op::DeConv:
        case Op::InnerProduct: return true;
        default: return false;
        }
    }

    // Activations are gone: ranges begin at 0 behind a ReLU and end at 6 behind a ReLU6, so that the byte's own limits
    // do their work.
    void convert(const LayerCall& call, Op type, std::uint32_t layer) {
        switch (type) {
        case Op::Conv: return convert_convolution(call, layer);
        case Op::DeConv: {
            auto& conv = writer_.parameters<KelN_DeConvLayer>(layer);
            std::memset(conv.activation, 0, sizeof conv.activation);
            // A deconvolution gets one factor for all its outputs, as an inner product does, and
            // so keeps it in its parameters.
            const FixedPoint factor = add_factors(call, layer, conv.has_bias != 0, false);
            conv.multiplier = factor.multiplier;
            conv.shift = static_cast<std::uint8_t>(factor.shift);
            return;
        }
        case Op::InnerProduct: {
            auto& product = writer_.parameters<KelN_InnerProductLayer>(layer);
            product.activation = 0;
            const FixedPoint factor = add_factors(call, layer, product.has_bias != 0, false);
            product.multiplier = factor.multiplier;
            product.shift = factor.shift;
            return;
        }
        case Op::Eltwise: return convert_eltwise(call, layer);
        case Op::Concat: {
            auto& join = writer_.parameters<KelN_ConcatLayer>(layer);
            join.activation = 0;
            return add_multipliers(call, join.multipliers, join.shift);
        }
        case Op::Sigmoid: return fill_table(call, layer, [](double x) { return 1 / (1 + std::exp(-x)); });
        case Op::TanH: return fill_table(call, layer, [](double x) { return std::tanh(x); });
        case Op::HardSwish: {
            auto& swish = writer_.parameters<KelN_HardSwishLayer>(layer);
            swish.shift = 14;
            // With steps of 0.06 for the input and 0.04 for the output, the multipliers are 1.5 *
            // 16384 = 24576 and 0.01 * 16384, rounded to 164. The second serves the x / 6 in x *
            // clamp(x / 6 + 0.5, 0, 1).
            const double in = bytes(call.input()).scale;
            swish.output_multiplier =
                static_cast<std::int32_t>(std::lround(in / bytes(call.output()).scale * (1 << 14)));
            swish.gate_multiplier = static_cast<std::int32_t>(std::lround(in / 6 * (1 << 14)));
            return;
        }
        case Op::Pooling:
            // Padding has to read as 0, and the byte for 0 is the zero point.
            writer_.parameters<KelN_PoolingLayer>(layer).pad_value =
                static_cast<std::uint32_t>(bytes(call.input()).zero_point);
            return;
        case Op::ResizeBilinear: writer_.parameters<KelN_ResizeBilinearLayer>(layer).fraction_bits = 11; return;
        default: return;
        }
    }

    void convert_convolution(const LayerCall& call, std::uint32_t layer) {
        auto& conv = writer_.parameters<KelN_ConvLayer>(layer);
        conv.activation = 0;
        // has_bias still says here whether the source has a bias. It is set to 1 only afterwards,
        // because a convolution in bytes gets its sums in either case.
        const FixedPoint factor = add_factors(call, layer, conv.has_bias != 0, true);
        conv.has_bias = 1;
        conv.per_channel = 1;
        conv.multiplier = factor.multiplier;
        conv.shift = static_cast<std::uint8_t>(factor.shift);
        // The border has to read as 0 too. memcpy puts the integer's bits into the field as they
        // are, without a conversion to its type.
        const std::int32_t pad = bytes(call.input()).zero_point;
        std::memcpy(&conv.border_value, &pad, sizeof pad);
    }

    // Weights as bytes, the bias in steps of the sums. Convolutions take input bytes as they are, so that their bias
    // also carries the input's zero point, and have factors of their own for each output.
    FixedPoint add_factors(const LayerCall& call, std::uint32_t layer, bool has_bias, bool is_convolution) {
        const bool flat = find_layer_class(call)->type == Op::InnerProduct;
        // The weights of an inner product tell its outputs; for the others they are the channels
        // of the output tensor.
        const std::uint32_t outputs = flat ? call.constant(0).shape[kN] : call.output().shape[kC];
        const ByteWeights weights(call, outputs, is_convolution);
        // Constants follow each other in a fixed order: weights, sums, and for convolutions
        // multipliers, shifts and the zero points of the weights. If outputs have steps of their
        // own, the form can name just the first; the multipliers carry them all.
        writer_.constant(layer, {weights.shape, kU8, kPlanar, weights.steps[0], ByteWeights::kZero},
                         weights.values.data());

        const KelN_Tensor& in = bytes(call.input());
        const float* bias = has_bias ? call.constant_data<float>(1, outputs) : nullptr;
        std::vector<std::int32_t> sums, multipliers, shifts;
        for (std::uint32_t o = 0; o < outputs; ++o) {
            // Sums count in input step times weight step: 0.5 * 0.01 = 0.005, so a bias of 0.2
            // becomes 40. With an output step of 0.1 the factor is 0.05.
            const double step = double{in.scale} * weights.steps[o];
            const double sum = bias != nullptr ? bias[o] / step : 0;
            sums.push_back(static_cast<std::int32_t>(std::lround(sum)));
            // The sum of (q - z) * w is that of q * w less z times the sum of w. With z = 10 and
            // weights that add up to 30 steps, 300 comes off.
            if (is_convolution) sums.back() -= in.zero_point * weights.sum(o);
            const FixedPoint factor(step / bytes(call.output()).scale);
            multipliers.push_back(factor.multiplier);
            shifts.push_back(static_cast<std::int32_t>(factor.shift));
        }
        const auto add = [&](const std::vector<std::int32_t>& values) {
            writer_.constant(layer, {{outputs, 1, 1, 1, 1}, kI32}, values.data());
        };
        // A convolution without a bias still needs its sums for the zero point.
        if (bias != nullptr || is_convolution) add(sums);
        if (is_convolution) {
            add(multipliers);
            add(shifts);
            add(std::vector<std::int32_t>(outputs, ByteWeights::kZero));
        }
        // The factor of output 0, which is that of all outputs when they share one step.
        return FixedPoint(double{in.scale} * weights.steps[0] / bytes(call.output()).scale);
    }

    void convert_eltwise(const LayerCall& call, std::uint32_t layer) {
        auto& all = writer_.parameters<KelN_EltwiseLayer>(layer);
        all.activation = 0;
        if (all.method == KelN_EltwiseLayer::kSum) return add_multipliers(call, all.multipliers, all.shift);
        // Otherwise the steps of the inputs are multiplied: 0.5 * 0.2 / 0.05 = 2, which is stored
        // as 2048 if the shift is 10. One multiplier is enough for that.
        double factor = 1 / double{bytes(call.output()).scale};
        for (std::uint32_t i = 0; i < call.inputs(); ++i) factor *= bytes(call.input(i)).scale;
        all.multipliers[0] = static_cast<std::int32_t>(std::lround(std::ldexp(factor, static_cast<int>(all.shift))));
    }

    void add_multipliers(const LayerCall& call, std::int32_t (&multipliers)[10], std::uint32_t shift) {
        for (std::uint32_t i = 0; i < call.inputs(); ++i) {
            // Brings each input to the step of the output: 0.5 / 0.25 = 2, or 2048 with a shift of
            // 10. The shift itself is the one that the parameters already hold.
            const double factor = double{bytes(call.input(i)).scale} / bytes(call.output()).scale;
            multipliers[i] = static_cast<std::int32_t>(std::lround(std::ldexp(factor, static_cast<int>(shift))));
        }
    }

    template <class Curve> void fill_table(const LayerCall& call, std::uint32_t layer, Curve curve) {
        const KelN_Tensor& in = bytes(call.input());
        // Made from the same range as the form of the output tensor, so that table and tensor
        // agree. For TanH, the entry at the input's zero point stands for 0 and holds the output's
        // zero point.
        const Scale out(ranges_[offset(call.output())]);
        for (int q = 0; q < 256; ++q)
            writer_.parameters<KelN_TableLayer>(layer).table[q] = out(curve((q - in.zero_point) * double{in.scale}));
    }

    // The order of these members matters: image_ takes its size from source_, and net_ points into
    // image_, so each has to be initialised after the one it needs.
    PackedNet source_;
    std::vector<std::uint64_t> image_;
    KelN_Net* net_ = reinterpret_cast<KelN_Net*>(image_.data());
    std::map<std::uint32_t, Range> ranges_;                 // by tensor of the source
    std::map<std::uint32_t, std::uint32_t> bytes_, floats_; // what tensors of the source have become
    NetWriter writer_;
};

} // namespace

// The ranges have to be those of this same net, because they are matched to its tensors by
// position.
PackedNet quantise(const PackedNet& floats, const std::vector<Range>& ranges) {
    return Quantiser(floats, ranges).run();
}

} // namespace nyxe::tools
