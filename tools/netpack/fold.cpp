// Nodes whose inputs are all known: above all the arithmetic on shapes that training tools write out.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <stdexcept>

#include "netpack/graph.h"

namespace nyxe::tools {
namespace {

using Inputs = std::vector<const Array*>;
using onnx::TensorProto;

// Operators that take the elements of their inputs, which repeat along axes of one element, place by place.
struct Arithmetic {
    const char* type;
    // Gets one number for each operand, in the order of the node's inputs; an optional input that
    // is present makes the span longer.
    double (*result)(std::span<const double> x);
};

// The rows compute in doubles, and calculate() then brings the result to the output's type. That
// is how Div serves integers too: 7 / 2 gives 3.5, which becomes 3. Mod takes the sign of the
// divisor, so -7 and 3 give 2. Round sends halves to the even neighbour in the default rounding
// mode: 2.5 becomes 2.
constexpr Arithmetic kArithmetic[] = {
    {"Abs", [](std::span<const double> x) { return std::abs(x[0]); }},
    {"Add", [](std::span<const double> x) { return x[0] + x[1]; }},
    {"And", [](std::span<const double> x) { return x[0] != 0 && x[1] != 0 ? 1. : 0.; }},
    {"Ceil", [](std::span<const double> x) { return std::ceil(x[0]); }},
    {"DequantizeLinear", [](std::span<const double> x) { return (x[0] - (x.size() > 2 ? x[2] : 0)) * x[1]; }},
    {"Div", [](std::span<const double> x) { return x[0] / x[1]; }},
    {"Equal", [](std::span<const double> x) { return x[0] == x[1] ? 1. : 0.; }},
    {"Exp", [](std::span<const double> x) { return std::exp(x[0]); }},
    {"Expand", [](std::span<const double> x) { return x[0]; }},
    {"Floor", [](std::span<const double> x) { return std::floor(x[0]); }},
    {"Greater", [](std::span<const double> x) { return x[0] > x[1] ? 1. : 0.; }},
    {"GreaterOrEqual", [](std::span<const double> x) { return x[0] >= x[1] ? 1. : 0.; }},
    {"Less", [](std::span<const double> x) { return x[0] < x[1] ? 1. : 0.; }},
    {"LessOrEqual", [](std::span<const double> x) { return x[0] <= x[1] ? 1. : 0.; }},
    {"Log", [](std::span<const double> x) { return std::log(x[0]); }},
    {"Max", [](std::span<const double> x) { return *std::max_element(x.begin(), x.end()); }},
    {"Min", [](std::span<const double> x) { return *std::min_element(x.begin(), x.end()); }},
    {"Mod", [](std::span<const double> x) { return x[0] - x[1] * std::floor(x[0] / x[1]); }},
    {"Mul", [](std::span<const double> x) { return x[0] * x[1]; }},
    {"Neg", [](std::span<const double> x) { return -x[0]; }},
    {"Not", [](std::span<const double> x) { return x[0] == 0 ? 1. : 0.; }},
    {"Or", [](std::span<const double> x) { return x[0] != 0 || x[1] != 0 ? 1. : 0.; }},
    {"Pow", [](std::span<const double> x) { return std::pow(x[0], x[1]); }},
    {"Reciprocal", [](std::span<const double> x) { return 1 / x[0]; }},
    {"Round", [](std::span<const double> x) { return std::nearbyint(x[0]); }},
    {"Sqrt", [](std::span<const double> x) { return std::sqrt(x[0]); }},
    {"Sub", [](std::span<const double> x) { return x[0] - x[1]; }},
    {"Sum", [](std::span<const double> x) { return std::accumulate(x.begin(), x.end(), 0.); }},
    {"Where", [](std::span<const double> x) { return x[0] != 0 ? x[1] : x[2]; }},
};

// Operators that leave the elements as they are, in another shape or type.
constexpr const char* kSameElements[] = {"Cast", "Flatten", "Identity", "Reshape", "Squeeze", "Unsqueeze"};

bool is_real(int type) {
    return type == TensorProto::FLOAT || type == TensorProto::DOUBLE || type == TensorProto::FLOAT16;
}

// as_type() has rules for these types and the real ones above; compute() turns down other output
// types once Constant and Split are dealt with.
bool is_integer(int type) {
    return type == TensorProto::BOOL || type == TensorProto::UINT16 || type == TensorProto::INT64 ||
           type == TensorProto::INT32 || type == TensorProto::UINT8 || type == TensorProto::INT8;
}

// The value as its type holds it.
double as_type(double value, int type) {
    // Must come before the test for integers, which includes BOOL: 0.5 counts as true and would be
    // cut to 0 there.
    if (type == TensorProto::BOOL) return value != 0;
    if (is_integer(type)) return std::trunc(value);
    return type == TensorProto::DOUBLE ? value : static_cast<float>(value);
}

// How far apart neighbours along each axis lie when the last axis runs fastest: 2 x 3 x 4 gives
// 12, 4, 1.
std::vector<std::size_t> steps_of(const Dims& dims) {
    std::vector<std::size_t> steps(dims.size(), 1);
    for (std::size_t axis = dims.size(); axis-- > 1;)
        steps[axis - 1] = steps[axis] * static_cast<std::size_t>(dims[axis]);
    return steps;
}

// Where the elements of an output lie in another array: the sum of what each axis has for its coordinate.
using Places = std::vector<std::vector<std::size_t>>;

// As they lie, or repeated along axes of one element.
Places places_of(const Dims& dims, const Dims& output) {
    // Shapes are aligned at their last axes. An array of 3 elements in an output of 2 x 3 gets {0,
    // 0} for the first axis and {0, 1, 2} for the second.
    const std::vector<std::size_t> steps = steps_of(dims);
    Places places;
    for (std::size_t axis = 0; axis < output.size(); ++axis) {
        places.emplace_back(static_cast<std::size_t>(output[axis]), 0);
        const std::size_t missing = output.size() - dims.size();
        // The places stay 0 here, which is what repeats the single element along the whole axis.
        if (axis < missing || dims[axis - missing] == 1) continue;
        if (dims[axis - missing] != output[axis]) throw std::runtime_error("its constants do not fit each other");
        for (std::size_t i = 0; i < places.back().size(); ++i) places.back()[i] = i * steps[axis - missing];
    }
    return places;
}

// Calls visit(i, place) for each element of the output in order: i counts the elements, and place
// is the sum of the entries for their coordinates. Without any axes there is one call, for the
// single element of a scalar.
template <class Visit> void for_places(const Places& places, const Visit& visit) {
    std::vector<std::size_t> at(places.size(), 0);
    // An axis without entries means no elements at all, and the loop below would read its first
    // entry.
    if (std::any_of(places.begin(), places.end(), [](const auto& axis) { return axis.empty(); })) return;
    for (std::size_t i = 0;; ++i) {
        std::size_t place = 0;
        for (std::size_t axis = 0; axis < places.size(); ++axis) place += places[axis][at[axis]];
        visit(i, place);
        // Counts up like an odometer: the last coordinate advances, a full one returns to 0 and
        // carries to its left, and a carry out of the first axis ends the walk.
        std::size_t axis = places.size();
        while (axis > 0 && ++at[axis - 1] == places[axis - 1].size()) at[--axis] = 0;
        if (axis == 0) return;
    }
}

// out.values must already have one element for each combination of places.
void pick(const Array& from, const Places& places, Array& out) {
    for_places(places, [&](std::size_t i, std::size_t place) { out.values[i] = from.values[place]; });
}

// Spreads each operand to the size of the output first, then applies the row element by element.
void calculate(const onnx::NodeProto& node, const Arithmetic& row, const Inputs& in, Array& out) {
    const std::string& type = node.op_type();
    // The second input of Expand is a shape and no operand; out.dims already reflects it.
    const std::size_t count = type == "Expand" ? 1 : in.size();
    std::vector<std::vector<double>> operands(count, std::vector<double>(out.values.size()));
    for (std::size_t n = 0; n < count; ++n) {
        Dims dims = in[n]->dims;
        // Ones are appended so that the list lines up with its axis instead of the last one. For
        // an output of 8 x 16 x 3 x 3 and axis 0, 8 scales become 8 x 1 x 1 x 1.
        if (type == "DequantizeLinear" && n > 0 && in[n]->values.size() > 1) { // they belong to one axis
            const std::int64_t axis = integer(node, "axis", 1), rank = std::ssize(out.dims);
            dims.insert(dims.end(), static_cast<std::size_t>(rank - 1 - (axis < 0 ? axis + rank : axis)), 1);
        }
        for_places(places_of(dims, out.dims),
                   [&](std::size_t i, std::size_t place) { operands[n][i] = in[n]->values[place]; });
    }
    std::vector<double> x(count);
    for (std::size_t i = 0; i < out.values.size(); ++i) {
        for (std::size_t n = 0; n < count; ++n) x[n] = operands[n][i];
        // Real types keep the infinity or NaN of such a division, but an integer has no way to
        // hold it.
        if (type == "Div" && is_integer(out.type) && x[1] == 0) throw std::runtime_error("it divides a size by 0");
        out.values[i] = as_type(row.result(x), out.type);
    }
}

// Negative axes count from the end: -1 of four axes is 3. A scalar has no axis, so there any
// number throws.
std::size_t axis_of(const onnx::NodeProto& node, std::int64_t axis, std::size_t rank) {
    const std::int64_t place = axis < 0 ? axis + static_cast<std::int64_t>(rank) : axis;
    if (place < 0 || place >= static_cast<std::int64_t>(rank))
        throw std::runtime_error(node.op_type() + " has no axis " + std::to_string(axis));
    return static_cast<std::size_t>(place);
}

void slice(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    // Takes the operands from the inputs where they exist and otherwise from the attributes, which
    // older ONNX operator sets use.
    const auto list = [&](std::size_t input, const char* name) {
        return in.size() > input && in[input] != nullptr ? in[input]->integers() : integers(node, name);
    };
    // The ends are not read, because out.dims already says how many elements each axis keeps.
    const Dims starts = list(1, "starts"), axes = list(3, "axes"), all_steps = list(4, "steps");
    const std::vector<std::size_t> steps = steps_of(in[0]->dims);
    // Starts with each axis taken from its beginning, with the output's lengths but the input's
    // steps; the loop below then changes only the axes that are sliced.
    Places places = places_of(out.dims, out.dims);
    for (std::size_t axis = 0; axis < places.size(); ++axis)
        for (std::size_t i = 0; i < places[axis].size(); ++i) places[axis][i] = i * steps[axis];
    for (std::size_t n = 0; n < starts.size(); ++n) {
        const std::size_t axis = axes.empty() ? n : axis_of(node, axes.at(n), places.size());
        const std::int64_t size = in[0]->dims[axis], step = all_steps.empty() ? 1 : all_steps.at(n);
        // Of 10 elements, start -3 with step 2 becomes 7 and gives places 7 and 9. For a negative
        // step the limit is the last element, so a huge start begins there and runs backwards.
        const std::int64_t start =
            std::clamp<std::int64_t>(starts[n] < 0 ? starts[n] + size : starts[n], 0, step < 0 ? size - 1 : size);
        for (std::size_t i = 0; i < places[axis].size(); ++i)
            places[axis][i] = static_cast<std::size_t>(start + static_cast<std::int64_t>(i) * step) * steps[axis];
    }
    pick(*in[0], places, out);
}

void transpose(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    const Dims order = integers(node, "perm");
    const std::vector<std::size_t> steps = steps_of(in[0]->dims);
    Places places;
    for (std::size_t axis = 0; axis < steps.size(); ++axis) {
        // Entry n of the order names the input axis that becomes output axis n; without an order
        // the axes are reversed. For 2 x 3 the places are {0, 1, 2} and {0, 3}, which reads
        // elements 0, 3, 1, 4, 2, 5.
        const std::size_t from = order.empty() ? steps.size() - 1 - axis : axis_of(node, order.at(axis), steps.size());
        places.emplace_back(static_cast<std::size_t>(in[0]->dims[from]));
        for (std::size_t i = 0; i < places.back().size(); ++i) places.back()[i] = i * steps[from];
    }
    pick(*in[0], places, out);
}

// Replaces the places of one axis by those that the indices choose. Indices of several axes can be
// treated as one flat list, because the elements of the output come in the same order either way.
void gather(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    const Dims& dims = in[0]->dims;
    const std::size_t axis = axis_of(node, integer(node, "axis", 0), dims.size());
    Places places = places_of(dims, dims);
    const std::vector<std::size_t> all = places[axis];
    places[axis].clear();
    // Of 5 places, index -1 picks the last. at() throws for an index beyond the end.
    for (const double index : in[1]->values)
        places[axis].push_back(
            all.at(static_cast<std::size_t>(index < 0 ? index + static_cast<double>(all.size()) : index)));
    pick(*in[0], places, out);
}

// The output's extents already contain the repeats, so the second input is not read. Places {0, 1}
// stretched to 6 become 0, 1, 0, 1, 0, 1.
void tile(const Inputs& in, Array& out) {
    Places places = places_of(in[0]->dims, in[0]->dims);
    for (std::size_t axis = 0; axis < places.size(); ++axis) {
        const std::vector<std::size_t> once = places[axis];
        places[axis].resize(static_cast<std::size_t>(out.dims[axis]));
        for (std::size_t i = 0; i < places[axis].size(); ++i) places[axis][i] = once[i % once.size()];
    }
    pick(*in[0], places, out);
}

void scatter(const Inputs& in, Array& out) {
    const std::vector<std::size_t> steps = steps_of(out.dims);
    // The last extent of the indices says how many leading axes each index fixes; an update covers
    // the axes that remain. For data of 4 x 5 and a depth of 1, index 2 overwrites elements 10 to
    // 14.
    const auto depth = static_cast<std::size_t>(in.at(1)->dims.back());
    const std::size_t size = depth == 0 ? out.values.size() : steps.at(depth - 1);
    const std::vector<double>&places = in[1]->values, &updates = in.at(2)->values;
    // Starts from a copy of the data. Updates are then written in order, so the later one wins
    // where two meet.
    out.values = in[0]->values;
    for (std::size_t i = 0; i * size < updates.size(); ++i) {
        std::size_t start = 0;
        for (std::size_t k = 0; k < depth; ++k) {
            const double place = places.at(i * depth + k);
            start += static_cast<std::size_t>(place < 0 ? place + static_cast<double>(out.dims[k]) : place) * steps[k];
        }
        for (std::size_t k = 0; k < size; ++k) out.values.at(start + k) = updates.at(i * size + k);
    }
}

// Where the pieces of a Concat or a Split lie in the whole.
template <class Visit>
void for_pieces(const Dims& whole, std::size_t axis, const std::vector<Dims>& pieces, const Visit& visit) {
    const std::vector<std::size_t> steps = steps_of(whole);
    std::size_t start = 0;
    for (std::size_t n = 0; n < pieces.size(); ++n) {
        Places places = places_of(pieces[n], pieces[n]);
        // A piece has its own lengths but moves with the steps of the whole, shifted along the
        // joined axis. In a whole of 2 x 5, a piece of 2 x 3 after one of 2 x 2 gets {0, 5} and
        // {2, 3, 4}.
        for (std::size_t a = 0; a < places.size(); ++a)
            for (std::size_t i = 0; i < places[a].size(); ++i) places[a][i] = (i + (a == axis ? start : 0)) * steps[a];
        for_places(places, [&](std::size_t i, std::size_t place) { visit(n, i, place); });
        start += static_cast<std::size_t>(pieces[n].at(axis));
    }
}

void concatenate(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    std::vector<Dims> pieces;
    for (const Array* piece : in) pieces.push_back(piece->dims);
    for_pieces(out.dims, axis_of(node, integer(node, "axis", 0), out.dims.size()), pieces,
               [&](std::size_t n, std::size_t i, std::size_t place) { out.values.at(place) = in[n]->values[i]; });
}

void split(const onnx::NodeProto& node, const Inputs& in, std::vector<Array>& outputs) {
    std::vector<Dims> pieces;
    // The shapes of the outputs decide where the input is cut; the node's own list of sizes is not
    // read.
    for (const Array& piece : outputs) pieces.push_back(piece.dims);
    for_pieces(
        in[0]->dims, axis_of(node, integer(node, "axis", 0), in[0]->dims.size()), pieces,
        [&](std::size_t n, std::size_t i, std::size_t place) { outputs[n].values[i] = in[0]->values.at(place); });
}

// `start` is the result of no elements. Reduced axes have one place for all of their elements.
bool reduce(const onnx::NodeProto& node, const Inputs& in, double start, double (*add)(double, double), Array& out) {
    const Dims& dims = in[0]->dims;
    Dims axes = in.size() > 1 ? in[1]->integers() : integers(node, "axes");
    // Without axes the node reduces over all of them, unless this attribute turns it into a copy,
    // which is not folded here.
    if (axes.empty() && integer(node, "noop_with_empty_axes", 0) != 0) return false;
    Dims kept = dims;
    for (std::size_t axis = 0; axis < dims.size(); ++axis)
        if (axes.empty()) kept[axis] = 1;
    // Reduced axes stay with an extent of 1, which places_of() maps to a single place. Summing 2 x
    // 3 over axis 1 gives {0, 1} and {0, 0, 0}, so element 4 is added to result 1. Whether the
    // output drops such axes makes no difference to the order of its elements.
    for (const std::int64_t axis : axes) kept[axis_of(node, axis, dims.size())] = 1;
    std::fill(out.values.begin(), out.values.end(), start);
    for_places(places_of(kept, dims), [&](std::size_t i, std::size_t place) {
        out.values.at(place) = add(out.values.at(place), in[0]->values[i]);
    });
    return true;
}

Array constant(const onnx::NodeProto& node) {
    // The attribute that is present decides the type and shape: a single number gives a scalar
    // without axes, a list gives one axis. What none of the tests catches is taken to be
    // value_ints.
    if (const auto* value = attribute(node, "value")) return read_array(value->t());
    if (const auto* value = attribute(node, "value_int"))
        return {{}, TensorProto::INT64, {static_cast<double>(value->i())}};
    if (const auto* value = attribute(node, "value_float")) return {{}, TensorProto::FLOAT, {value->f()}};
    if (const auto* value = attribute(node, "value_floats"))
        return {{value->floats_size()}, TensorProto::FLOAT, {value->floats().begin(), value->floats().end()}};
    const Dims list = integers(node, "value_ints");
    return {{static_cast<std::int64_t>(list.size())}, TensorProto::INT64, {list.begin(), list.end()}};
}

} // namespace

// Computes a node from known inputs and returns false when it has no rule for it. The outputs must
// arrive with their shapes, types and numbers of values set, since nearly all branches only fill
// in the values; Constant replaces the whole array. The order of the tests matters, because each
// one narrows what the later branches may rely on. Inputs that contradict each other throw.
bool compute(const onnx::NodeProto& node, const Inputs& in, std::vector<Array>& outputs) {
    const std::string& type = node.op_type();
    Array& out = outputs.at(0);
    // Has no inputs, so it must come before the test for them.
    if (type == "Constant") return out = constant(node), true;
    if (in.empty() || in[0] == nullptr) return false;
    // May have several outputs, which the next test refuses for the other operators.
    if (type == "Split") return split(node, in, outputs), true;
    if (outputs.size() != 1 || (!is_real(out.type) && !is_integer(out.type))) return false;
    // Handles null entries itself, as its axes or steps may be left out, so it goes before the
    // test for them.
    if (type == "Slice") return slice(node, in, out), true;
    if (std::find(in.begin(), in.end(), nullptr) != in.end()) return false;
    if (type == "Transpose") return transpose(node, in, out), true;
    if (type == "Gather") return gather(node, in, out), true;
    if (type == "Tile") return tile(in, out), true;
    // Indices that add or multiply into the data are left unfolded.
    if (type == "ScatterND" && text(node, "reduction", "none") == "none") return scatter(in, out), true;
    if (type == "Concat") return concatenate(node, in, out), true;
    if (type == "ReduceSum")
        return reduce(
            node, in, 0, [](double a, double b) { return a + b; }, out);
    if (type == "ReduceProd")
        return reduce(
            node, in, 1, [](double a, double b) { return a * b; }, out);
    // Starts below every number, so that the first element replaces it.
    if (type == "ReduceMax")
        return reduce(
            node, in, -INFINITY, [](double a, double b) { return std::max(a, b); }, out);
    if (type == "ReduceMin")
        return reduce(
            node, in, INFINITY, [](double a, double b) { return std::min(a, b); }, out);
    if (type == "ConstantOfShape") {
        const auto* value = attribute(node, "value");
        // The shape is already in the output; without the attribute the elements are 0.
        std::fill(out.values.begin(), out.values.end(), value != nullptr ? read_array(value->t()).values.at(0) : 0);
        return true;
    }
    if (type == "Range") {
        // The limit in the second input is not needed, as the number of elements is settled. Start
        // 2 and step 3 with four elements give 2, 5, 8, 11; multiplying avoids adding up rounding
        // errors.
        for (std::size_t i = 0; i < out.values.size(); ++i)
            out.values[i] = in[0]->values.at(0) + static_cast<double>(i) * in.at(2)->values.at(0);
        return true;
    }
    if (std::find(std::begin(kSameElements), std::end(kSameElements), type) != std::end(kSameElements)) {
        if (in[0]->values.size() != out.values.size()) throw std::runtime_error("its shapes do not agree");
        // The order of the elements doesn't change, only their type may: a Cast of 2.7 to INT64
        // gives 2.
        std::transform(in[0]->values.begin(), in[0]->values.end(), out.values.begin(),
                       [&](double value) { return as_type(value, out.type); });
        return true;
    }
    // With this attribute the result takes the sign of the dividend, so -7 and 3 give -1, where
    // the row in the table gives 2.
    if (type == "Mod" && integer(node, "fmod", 0) != 0) return false;
    for (const Arithmetic& row : kArithmetic)
        if (type == row.type) return calculate(node, row, in, out), true;
    return false;
}

} // namespace nyxe::tools
