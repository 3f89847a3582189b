// Operators that cut tensors, join them, or take some of the elements along an axis.
#include <algorithm>

#include "engine/layers/arrangement.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

// A value with one of its axes where layers can cut and join it.
struct Side {
    Shape shape;
    // The field of `shape` that holds the axis, as the layers want it in their parameters.
    std::uint32_t axis;
};

// The rank and the number of the axis choose between the two ways, not the sizes, so all pieces of
// one tensor agree on the field. An axis without a field of its own is laid on the channels.
Side side_of(const Dims& dims, std::size_t axis) {
    if (has_field(axis, dims.size())) return {form_of(dims).shape, field_of(axis, dims.size())};
    return {AxisView(dims, axis, axis + 1).on_channels(), kC};
}

Value as_dims(Node& node, Value value, const Dims& dims) {
    const TensorForm form = form_of(dims);
    return node.as(value, form.shape, form.layout);
}

} // namespace

// Needs at least one piece, and the pieces must agree on all axes but this one. A single piece
// passes through without a layer.
Value join(Node& node, const std::vector<Operand>& pieces, std::size_t axis) {
    if (pieces.size() == 1) return pieces[0].value;
    std::vector<Value> values;
    Dims dims = pieces[0].dims;
    // The size is counted anew from the pieces: 2 and 3 make 5.
    dims[axis] = 0;
    for (const Operand& piece : pieces) {
        values.push_back(node.as(piece.value, side_of(piece.dims, axis).shape));
        dims[axis] += piece.dims[axis];
    }
    Layer layer = node.layer(Op::Concat, values);
    layer.parameters<KelN_ConcatLayer>().axis = side_of(dims, axis).axis;
    return as_dims(node, layer.output(), dims);
}

// The points must rise and lie inside the axis; n of them give n + 1 pieces. Size 6 with points
// {2, 5} gives pieces of 2, 3 and 1.
std::vector<Value> cut_at(Node& node, Value value, const Dims& dims, std::size_t axis, const Dims& points) {
    if (points.empty()) return {value};
    const Side side = side_of(dims, axis);
    // A layer has room for ten points. What lies behind them is cut again.
    const auto count = std::min<std::ptrdiff_t>(std::ssize(points), 10);
    Layer layer = node.layer(Op::Slice, {node.as(value, side.shape)}, number(count + 1));
    auto& slice = layer.parameters<KelN_SliceLayer>();
    slice.axis = side.axis;
    slice.count = number(count + 1);
    std::copy_n(points.begin(), count, slice.points);
    std::vector<Value> pieces;
    Dims piece = dims, rest;
    for (std::ptrdiff_t i = 0; i <= count; ++i) {
        const auto n = static_cast<std::size_t>(i);
        piece[axis] = (i < count ? points[n] : dims[axis]) - (i > 0 ? points[n - 1] : 0);
        pieces.push_back(as_dims(node, layer.output(number(i)), piece));
    }
    // With twelve points the layer makes eleven pieces, and the last holds all that lies behind
    // the tenth point. The two points left still count from the start of the whole axis, so the
    // tenth is taken off them first.
    for (auto point = points.begin() + count; point != points.end(); ++point)
        rest.push_back(*point - points[static_cast<std::size_t>(count - 1)]);
    // After the loop `piece` has the dims of the last piece. If no points are left, the call hands
    // that piece back as it is, and it is merely popped and put in again.
    const std::vector<Value> others = cut_at(node, pieces.back(), piece, axis, rest);
    pieces.pop_back();
    pieces.insert(pieces.end(), others.begin(), others.end());
    return pieces;
}

// Takes [first, last), which must not be empty, and narrows `dims` to it. An end of the axis needs
// no point: of size 6, [2, 5) is piece 1 of three, [0, 5) is piece 0 of two, and [0, 6) adds no
// layer.
Value cut(Node& node, Value value, Dims& dims, std::size_t axis, std::int64_t first, std::int64_t last) {
    Dims points;
    if (first > 0) points.push_back(first);
    if (last < dims[axis]) points.push_back(last);
    const Value piece = cut_at(node, value, dims, axis, points)[first > 0 ? 1 : 0];
    dims[axis] = last - first;
    return piece;
}

namespace {

// One element of an axis after each `step`.
Value thin_out(Node& node, Value value, Dims& dims, std::size_t axis, std::int64_t step) {
    // A convolution with one factor of 1 for each channel copies what it meets, and its stride
    // down the height skips the rest. It starts at row 0, so size 5 with step 2 keeps 0, 2 and 4.
    // The new size is read from the layer's output.
    const AxisView view(dims, axis, axis + 1);
    Pixels pixels{view.outer, view.outer, std::vector<float>(view.outer, 1), {}};
    pixels.stride_h = number(step);
    const Value rest = convolve(node, node.as(value, {1, view.outer, view.size, view.inner, 1}), pixels);
    dims[axis] = node.tensor(rest).shape[kH];
    return as_dims(node, rest, dims);
}

// The elements of an axis that have these numbers, in this order.
Value take(Node& node, Value value, Dims& dims, std::size_t axis, const Dims& places) {
    struct Stretch {
        std::int64_t first, last;
    };
    // Rising neighbours share a stretch: {0, 1, 2, 5, 6} gives [0, 3) and [5, 7). Repeated or
    // falling places start a new one, so {3, 3} gives [3, 4) twice.
    std::vector<Stretch> stretches;
    for (const std::int64_t place : places) {
        if (place < 0 || place >= dims[axis]) node.refuse("it takes elements from outside its input");
        if (!stretches.empty() && stretches.back().last == place)
            ++stretches.back().last;
        else
            stretches.push_back({place, place + 1});
    }
    if (stretches.empty()) node.refuse("nothing is left");
    constexpr std::size_t kMostPieces = 10;
    if (stretches.size() <= kMostPieces) {
        std::vector<Operand> pieces;
        for (const Stretch& stretch : stretches) {
            // Each piece is cut from the whole value, so `cut` narrows a copy, and `dims` keeps
            // the old size until the loop is over.
            Operand piece{value, dims};
            piece.value = cut(node, value, piece.dims, axis, stretch.first, stretch.last);
            pieces.push_back(piece);
        }
        dims[axis] = std::ssize(places);
        return join(node, pieces, axis);
    }
    // A matrix of zeros and ones picks them.
    const AxisView view(dims, axis, axis + 1);
    // Each output channel has a row of factors as long as the axis, with its 1 in the column of
    // the place it takes. On an axis of 5, place 4 has the row 0 0 0 0 1.
    Pixels pixels{number(std::ssize(places)), 1, std::vector<float>(places.size() * view.size), {}};
    for (std::size_t i = 0; i < places.size(); ++i)
        pixels.factors[i * view.size + static_cast<std::size_t>(places[i])] = 1;
    const Value picked = convolve(node, node.as(value, view.on_channels()), pixels);
    dims[axis] = std::ssize(places);
    return as_dims(node, picked, dims);
}

void concat(Node& node) {
    const std::size_t axis = axis_of(node, node.integer("axis", 1), node.dims(0).size());
    std::vector<Operand> pieces;
    // Inputs of size 0 on the axis add nothing to the result and are left out.
    for (std::size_t i = 0; i < node.inputs(); ++i)
        if (node.dims(i)[axis] > 0) pieces.push_back({node.input(i), node.dims(i)});
    node.give(join(node, pieces, axis));
}

void split(Node& node) {
    const Dims& dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", 0), dims.size());
    Dims points;
    std::int64_t end = 0;
    // The sizes come from the dims of the outputs. The last one needs no point, as it reaches to
    // the end: outputs of 2, 3 and 1 give {2, 5}.
    for (std::size_t i = 0; i + 1 < node.outputs(); ++i) points.push_back(end += node.output_dims(i)[axis]);
    const std::vector<Value> pieces = cut_at(node, node.input(0), dims, axis, points);
    for (std::size_t i = 0; i < pieces.size(); ++i) node.give(pieces[i], i);
}

// A list that older files keep in an attribute and newer ones in an input.
Dims list(const Node& node, std::size_t input, const char* attribute) {
    return node.has(input) ? node.known(input, attribute).integers() : node.integers(attribute);
}

void slice(Node& node) {
    Dims dims = node.dims(0);
    const Dims starts = list(node, 1, "starts"), ends = list(node, 2, "ends"), steps = list(node, 4, "steps");
    const Dims axes = list(node, 3, "axes");
    Value value = node.input(0);
    for (std::size_t i = 0; i < starts.size(); ++i) {
        const std::size_t axis = axis_of(node, axes.empty() ? std::int64_t(i) : axes.at(i), dims.size());
        // The size is read anew in each round, since an earlier cut may have narrowed the same
        // axis.
        const std::int64_t size = dims[axis], step = steps.empty() ? 1 : steps.at(i);
        const auto place = [&](std::int64_t p, std::int64_t lowest, std::int64_t highest) {
            return std::clamp<std::int64_t>(p < 0 ? p + size : p, lowest, highest);
        };
        if (step < 0) {
            Dims places;
            // Going backwards, the end is not taken itself, so reaching element 0 needs an end of
            // -1. Any end below -size means that: size 5 from -1 to -10 by -2 takes 4, 2 and 0.
            const std::int64_t end = ends.at(i) < -size ? -1 : place(ends.at(i), -1, size - 1);
            for (std::int64_t p = place(starts[i], 0, size - 1); p > end; p += step) places.push_back(p);
            value = take(node, value, dims, axis, places);
            continue;
        }
        // Ends far outside are held to the axis. The cut comes first because `thin_out` starts at
        // element 0: size 10 from 1 by 3 is cut to [1, 10) and then keeps 1, 4 and 7.
        const std::int64_t start = place(starts[i], 0, size), end = place(ends.at(i), 0, size);
        if (start >= end) node.refuse("nothing is left");
        value = cut(node, value, dims, axis, start, end);
        if (step > 1) value = thin_out(node, value, dims, axis, step);
    }
    node.give(value);
}

void gather(Node& node) {
    Dims dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", 0), dims.size());
    Dims places = node.known(1, "numbers").integers();
    // Negative numbers count from the end, so -1 of 5 is 4. For one that is still negative, `take`
    // refuses.
    for (std::int64_t& place : places) place += place < 0 ? dims[axis] : 0;
    node.give(take(node, node.input(0), dims, axis, places));
}

// Zeros around the last two axes cost the least.
Value pad_picture(Node& node, Value value, Dims& dims, const Dims& front, const Dims& back) {
    const Value picture = four_dimensions(node, value);
    const std::uint32_t channels = node.tensor(picture).shape[kC];
    // A factor of 1 for each channel leaves the elements as they are, so the padding is all that
    // this layer adds.
    Pixels pixels{channels, channels, std::vector<float>(channels, 1), {}};
    // Looks from the end of the list, so a value with a single axis gets 0 for the height it does
    // not have.
    const auto amount = [&](const Dims& pads, std::size_t from_end) {
        return pads.size() >= from_end ? static_cast<std::int32_t>(pads[pads.size() - from_end]) : 0;
    };
    // `cut_by_pads` has already run, so no amount is below zero here.
    pixels.top = amount(front, 2);
    pixels.left = amount(front, 1);
    pixels.bottom = amount(back, 2);
    pixels.right = amount(back, 1);
    for (std::size_t axis = std::max<std::size_t>(dims.size(), 2) - 2; axis < dims.size(); ++axis)
        dims[axis] += front[axis] + back[axis];
    return as_dims(node, convolve(node, picture, pixels), dims);
}

// How much each axis grows; less than nothing cuts.
struct Pads {
    Dims front, back;

    Pads(Node& node, std::size_t rank) : front(rank, 0), back(rank, 0) {
        // All fronts come before all backs: for two axes, {1, 2, 3, 4} puts 1 before and 3 behind
        // axis 0, and 2 before and 4 behind axis 1. Axes that are not named keep 0.
        const Dims given = list(node, 1, "pads"), axes = list(node, 3, "axes");
        for (std::size_t i = 0; i < given.size() / 2; ++i) {
            const std::size_t axis = axes.empty() ? i : axis_of(node, axes.at(i), rank);
            front.at(axis) = given[i];
            back.at(axis) = given[given.size() / 2 + i];
        }
    }
    bool operator[](std::size_t axis) const { return front[axis] != 0 || back[axis] != 0; }
};

// Leaves only what grows.
Value cut_by_pads(Node& node, Value value, Dims& dims, Pads& pads) {
    // Size 6 with -2 in front and 3 behind is cut to [2, 6), which leaves 0 and 3 to add. Since
    // this comes first, edges and mirrors are made of elements that stay.
    for (std::size_t axis = 0; axis < dims.size(); ++axis) {
        const std::int64_t first = std::max<std::int64_t>(0, -pads.front[axis]),
                           last = dims[axis] - std::max<std::int64_t>(0, -pads.back[axis]);
        if (first >= last) node.refuse("nothing is left");
        value = cut(node, value, dims, axis, first, last);
        pads.front[axis] = std::max<std::int64_t>(0, pads.front[axis]);
        pads.back[axis] = std::max<std::int64_t>(0, pads.back[axis]);
    }
    return value;
}

Value pad_with(double filling, Node& node, Value value, Dims& dims, std::size_t axis, const Pads& pads) {
    std::vector<Operand> pieces{{value, dims}};
    const auto add = [&](std::int64_t size, bool in_front) {
        if (size == 0) return;
        // `dims` still has the old size on this axis but the new one on axes padded before, so the
        // block fits the value on all the others.
        Dims block = dims;
        block[axis] = size;
        const Operand piece{node.make({block, 1, std::vector<double>(count(block), filling)}), block};
        pieces.insert(in_front ? pieces.begin() : pieces.end(), piece);
    };
    add(pads.front[axis], true);
    add(pads.back[axis], false);
    dims[axis] += pads.front[axis] + pads.back[axis];
    return join(node, pieces, axis);
}

// Goes on with what is there: the outermost elements, or all of them mirrored.
Value pad_by_repeating(Node& node, Value value, Dims& dims, std::size_t axis, const Pads& pads,
                       const std::string& mode) {
    if (mode != "edge" && mode != "reflect") node.refuse("it pads by " + mode);
    const std::int64_t last = dims[axis] - 1;
    Dims places;
    // With size 4, 2 in front and 1 behind, `i` runs from -2 to 4: reflect takes 2 1 0 1 2 3 2,
    // edge takes 0 0 0 1 2 3 3. A mirror wider than the size less one leaves the axis, and `take`
    // refuses.
    for (std::int64_t i = -pads.front[axis]; i <= last + pads.back[axis]; ++i) {
        const std::int64_t inside = std::clamp<std::int64_t>(i, 0, last);
        places.push_back(mode == "reflect" ? 2 * inside - i : inside);
    }
    return take(node, value, dims, axis, places);
}

void pad(Node& node) {
    const std::string mode = node.text("mode", "constant");
    Dims dims = node.dims(0);
    const std::size_t rank = dims.size(), picture = std::max<std::size_t>(rank, 2) - 2;
    Pads pads(node, rank);
    Value value = cut_by_pads(node, node.input(0), dims, pads);
    const double filling = node.has(2) ? node.known(2, "value").values.at(0) : node.real("value", 0);
    // The test for a rank above 0 has to stand before `rank - 1` is used.
    if (mode == "constant" && filling == 0 && rank > 0 && rank < 5 && (pads[rank - 1] || pads[picture])) {
        value = pad_picture(node, value, dims, pads.front, pads.back);
        // These are done, so the loop must not pad them again. It still adds zeros to the axes
        // before them.
        for (std::size_t axis = picture; axis < rank; ++axis) pads.front[axis] = pads.back[axis] = 0;
    }
    for (std::size_t axis = 0; axis < rank; ++axis)
        if (pads[axis])
            value = mode == "constant" ? pad_with(filling, node, value, dims, axis, pads)
                                       : pad_by_repeating(node, value, dims, axis, pads, mode);
    node.give(value);
}

constexpr Operator kOperators[] = {
    {"Concat", concat}, {"Gather", gather}, {"Pad", pad}, {"Slice", slice}, {"Split", split},
};

} // namespace

constinit const Operators kSelectionOperators{kOperators};

} // namespace nyxe::tools
