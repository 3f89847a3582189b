#include "engine/layers/elementwise.h"

#include "engine/layers/rules.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

template <class Record> Record& as(KelN_Layer& layer) { return reinterpret_cast<Record&>(layer); }

template <std::size_t word, std::uint32_t value> void set_word(KelN_Layer& layer) {
    reinterpret_cast<std::uint32_t*>(&layer)[word] = value;
}

std::uint32_t keep_shape(const LayerCall&) { return kNetOk; }

std::uint32_t largest_shape(const LayerCall& call) {
    if (call.inputs() < 2 || call.outputs() != 1) return kNetInvalid;
    std::int32_t largest[5] = {};
    for (std::uint32_t i = 0; i < call.inputs(); ++i)
        for (std::uint32_t axis = 0; axis < 5; ++axis)
            largest[axis] = std::max(largest[axis], extent(call.input(i), axis));
    constexpr std::uint32_t kBatchesDiffer = 4;
    if (extent(call.input(), kN) != largest[kN]) return kBatchesDiffer;
    std::copy_n(largest, 5, call.output().shape);
    return kNetOk;
}

std::uint32_t infer_axpy(const LayerCall& call) {
    if ((call.inputs() != 2 && call.inputs() != 3) || call.outputs() != 1) return kNetInvalid;
    const KelN_Tensor &factors = call.input(0), &data = call.input(1);
    set_shape(call.output(), extent(factors, kN), extent(factors, kC), std::max(extent(factors, kH), extent(data, kH)),
              std::max(extent(factors, kW), extent(data, kW)));
    return kNetOk;
}

std::uint32_t infer_clamp(const LayerCall& call) {
    if (call.inputs() != 1 || call.outputs() < 1) return kNetInvalid;
    copy_shape(call.input(), call.output(), 4);
    return kNetOk;
}

template <int sign> std::uint32_t infer_fix_point(const LayerCall& call) {
    if (call.inputs() < 1 || call.outputs() < 1) return kNetInvalid;
    const auto& border = call.layer<KelN_FixPointLayer>();
    KelN_Tensor& out = call.output();
    copy_shape(call.input(), out, 5);
    if (border.mode == 4) {
        out.shape[kH] += static_cast<std::uint32_t>(sign * (border.top + border.bottom));
        out.shape[kW] += static_cast<std::uint32_t>(sign * (border.left + border.right));
    }
    return kNetOk;
}

void eltwise_defaults(KelN_Layer& layer) {
    as<KelN_EltwiseLayer>(layer).method = KelN_EltwiseLayer::kSum;
    as<KelN_EltwiseLayer>(layer).shift = 22;
}

constexpr LayerRules kRules[] = {
    {Op::ReLU, nullptr, same_shape<5>},
    {Op::Sigmoid, nullptr, same_shape<5>},
    {Op::Op12, nullptr, keep_shape},
    {Op::Dequantize, nullptr, same_shape<5>},
    {Op::Eltwise, eltwise_defaults, largest_shape},
    {Op::PReLU, nullptr, same_shape<4>},
    {Op::Op24, nullptr, same_shape<4>},
    {Op::Scale, nullptr, same_shape<5>},
    {Op::Op31, nullptr, same_shape<4>},
    {Op::ReLU6, nullptr, same_shape<5>},
    {Op::Op39, nullptr, same_shape<5>},
    {Op::Op41, set_word<16, 1>, same_shape<4>},
    {Op::TanH, nullptr, same_shape<4>},
    {Op::Clamp, nullptr, infer_clamp},
    {Op::Op46, set_word<8, 2>, same_shape<5>},
    {Op::Op47, set_word<9, 1>, same_shape<5>},
    {Op::Op49, nullptr, same_shape<4>},
    {Op::Axpy, [](KelN_Layer& layer) { as<KelN_AxpyLayer>(layer).shift = 22; }, infer_axpy},
    {Op::HardSwish, nullptr, same_shape<4>},
    {Op::Op53, nullptr, same_shape<4>},
    {Op::EqualSelect, nullptr, same_shape<5, 2>},
    {Op::MathFunction, set_word<8, 5>, same_shape<5>},
    {Op::Op64, nullptr, keep_shape},
    {Op::FixPoint, set_word<8, 1>, infer_fix_point<1>},
    {Op::UnfixPoint, set_word<8, 1>, infer_fix_point<-1>},
    {Op::Op70, nullptr, same_shape<5>},
    {Op::ELU, set_word<8, 0x3f800000>, same_shape<5>}, // alpha 1.0
    {Op::Op105, nullptr, same_shape<5, 3>},
    {Op::Op106, nullptr, same_shape<5>},
    {Op::Op109, nullptr, same_shape<5>},
    {Op::Op110, nullptr, same_shape<5, 2>},
    {Op::Op115, nullptr, same_shape<5>},
    {Op::HardSigmoid, nullptr, same_shape<5>},
};

} // namespace

constinit const LayerFamily kElementwiseLayers{kRules};

} // namespace nyxe::engine
