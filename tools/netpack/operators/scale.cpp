/*
 * Multiplies a value by one constant and adds another, where either may be missing, and chooses
 * the layers for it. Constants that lie along the last axis alone go through Eltwise layers if
 * there are enough rows. Otherwise `steps_of` finds the axes on which the constants vary, `scale`
 * narrows these to one range and lays it on the channels, and `spread` writes both constants out
 * over that range for a single Scale layer. Constants are stretched to the value's dims; the value
 * is not stretched to theirs.
 */
#include <algorithm>
#include <cmath>

#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

constexpr std::uint32_t kPerChannel = 2; // layout of constants

// How far apart an operand's neighbours on the value's axes lie; 0 where it repeats.
Dims steps_of(const Node& node, const Array& operand, const Dims& dims) {
    // Axes are matched from the last one, and those the constant lacks keep step 0. For a value of
    // {2, 3, 4}, a constant of {3, 1} gives {0, 1, 0} and one of {3, 4} gives {0, 4, 1}.
    Dims steps(dims.size(), 0);
    if (operand.values.size() == 1) return steps;
    if (operand.dims.size() > dims.size()) node.refuse("its constant has more axes than its value");
    std::int64_t step = 1;
    for (std::size_t i = 1; i <= operand.dims.size(); ++i) {
        const std::int64_t extent = operand.dims[operand.dims.size() - i];
        if (extent != 1 && extent != dims[dims.size() - i]) node.refuse("its constant does not fit its value");
        steps[dims.size() - i] = extent == 1 ? 0 : step;
        step *= extent;
    }
    return steps;
}

// The operand for every place on the axes [first, last).
std::vector<float> spread(const Array* operand, const Dims& steps, const Dims& dims, std::size_t first,
                          std::size_t last, float otherwise) {
    const AxisView view(dims, first, last);
    std::vector<float> result(view.size, otherwise);
    for (std::size_t i = 0; i < result.size() && operand != nullptr; ++i) {
        // Takes `i` apart into a place on each axis, the last axis running fastest. With dims {2,
        // 3} and steps {0, 1}, element 4 is at 1 on both axes and reads value 0 * 1 + 1 * 1 = 1.
        std::int64_t place = 0, rest = static_cast<std::int64_t>(i);
        for (std::size_t axis = last; axis-- > first; rest /= dims[axis]) place += rest % dims[axis] * steps[axis];
        result[i] = static_cast<float>(operand->values[static_cast<std::size_t>(place)]);
    }
    return result;
}

// Channels would have a single element each.
bool is_for_columns(const Dims& dims, const Array* operand) {
    constexpr std::int64_t kFewRows = 4;
    return dims.size() > 1 && dims.size() < 5 && AxisView(dims, 0, dims.size() - 1).size >= kFewRows &&
           (operand == nullptr || (!operand->dims.empty() && operand->dims.back() > 1 &&
                                   operand->dims.back() == std::ssize(operand->values)));
}

Value with_columns(Node& node, KelN_EltwiseLayer::Method method, Value value, const Dims& dims, const Array& columns) {
    return combine(node, method, {{value, dims}, {node.make(columns), columns.dims}});
}

} // namespace

Value scale(Node& node, Value value, const Dims& dims, const Array* factor, const Array* addend) {
    // A missing constant counts as fitting, so the one that is given decides alone. The product
    // has to come before the sum.
    if (is_for_columns(dims, factor) && is_for_columns(dims, addend)) {
        if (factor != nullptr) value = with_columns(node, KelN_EltwiseLayer::kProduct, value, dims, *factor);
        if (addend != nullptr) value = with_columns(node, KelN_EltwiseLayer::kSum, value, dims, *addend);
        return value;
    }
    const Dims none(dims.size(), 0);
    const Dims of_factor = factor != nullptr ? steps_of(node, *factor, dims) : none;
    const Dims of_addend = addend != nullptr ? steps_of(node, *addend, dims) : none;
    const auto varies = [&](std::size_t axis) { return of_factor[axis] != 0 || of_addend[axis] != 0; };
    std::size_t first = 0, last = dims.size();
    while (first < last && !varies(first)) ++first;
    while (last > first && !varies(last - 1)) --last;

    // One place serves for all, or the axes lie on the channels; else every element has its own.
    const bool one = first == last;
    const bool on_channels = !one && dims.size() <= 4 && last == first + 1 && field_of(first, dims.size()) == kC;
    const Value input =
        one || on_channels ? four_dimensions(node, value) : node.as(value, AxisView(dims, first, last).on_channels());
    const std::uint32_t channels = node.tensor(input).shape[kC];
    auto factors = spread(factor, of_factor, dims, first, last, 1);
    auto addends = spread(addend, of_addend, dims, first, last, 0);
    // The input keeps whatever channels it has, so the single factor and the single addend are
    // repeated for each of them.
    if (one) {
        factors.assign(channels, factors[0]);
        addends.assign(channels, addends[0]);
    }
    Layer layer = node.layer(KelN_OpType::Scale, {input});
    TensorForm form;
    form.layout = kPerChannel;
    form.shape = {1, channels, 1, 1, 1};
    layer.constant(form, factors.data());
    layer.constant(form, addends.data());
    return layer.output();
}

} // namespace nyxe::tools
