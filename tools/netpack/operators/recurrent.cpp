// Recurrent networks, step by step: the length of the sequence is known.
#include <algorithm>

#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;
using Method = KelN_EltwiseLayer::Method;

constexpr std::size_t kGates = 4; // input, output, forget, cell

// One direction of an LSTM. States are matrices of a row for each item of the batch.
class Lstm {
public:
    Lstm(Node& node, std::size_t direction)
        : node_(node), direction_(direction), steps_(node.dims(0).at(0)), batch_(node.dims(0).at(1)),
          size_(node.known(2, "recurrent weights").dims.at(2)), state_dims_{1, 1, batch_, size_} {}

    // The products of the inputs do not depend on the states, so one layer computes them for all
    // steps and only the rest goes step by step. 5 steps of a batch of 2 make 10 rows, cut at 2,
    // 4, 6 and 8.
    void run(bool backwards) {
        const Dims all{1, 1, steps_ * batch_, std::int64_t{kGates} * size_};
        Dims points;
        for (std::int64_t step = 1; step < steps_; ++step) points.push_back(step * batch_);
        const Value inputs = multiply_rows(node_, node_.input(0), part(1), biases());
        const std::vector<Value> sums = cut_at(node_, inputs, all, 2, points);
        hidden_ = initial(5);
        cell_ = initial(6);
        outputs_.resize(sums.size());
        for (std::size_t i = 0; i < sums.size(); ++i) {
            // Running backwards changes the order of the work, not of the outputs: each is stored
            // at the step of its input. The states left at the end are then those after step 0.
            const std::size_t step = backwards ? sums.size() - 1 - i : i;
            advance(sums[step]);
            outputs_[step] = {*hidden_, state_dims_};
        }
    }

    // With a direction of its own on the second axis: [1][steps][batch][size] each.
    Value outputs() const { return join(node_, outputs_, 1); }
    // Both states need run() first: until then the optionals are empty.
    Value hidden() const { return *hidden_; }
    Value cell() const { return *cell_; }

private:
    // What an input has for this direction.
    std::vector<float> part(std::size_t input) const {
        const std::vector<float> all = node_.known(input, "weights").floats();
        const std::size_t length = all.size() / static_cast<std::size_t>(node_.known(input, "weights").dims.at(0));
        const auto first = all.begin() + static_cast<std::ptrdiff_t>(direction_ * length);
        return {first, first + static_cast<std::ptrdiff_t>(length)};
    }

    // Those of the input and of the state are added to the same sums.
    std::vector<float> biases() const {
        // Each direction has 8 * size values, the first half for the input and the second for the
        // state. For a size of 16, value i takes up value i + 64. Zeros stand in for missing
        // biases because multiply_rows counts its outputs by them.
        const std::size_t count = kGates * static_cast<std::size_t>(size_);
        if (!node_.has(3)) return std::vector<float>(count);
        std::vector<float> both = part(3);
        for (std::size_t i = 0; i < count; ++i) both[i] += both[count + i];
        both.resize(count);
        return both;
    }

    // A state that is left out or known to be 0 costs nothing.
    std::optional<Value> initial(std::size_t input) {
        if (!node_.has(input)) return {};
        if (const Array* known = node_.constant(input);
            known != nullptr &&
            std::all_of(known->values.begin(), known->values.end(), [](double v) { return v == 0; }))
            return {};
        Dims dims{1, node_.dims(input).at(0), batch_, size_};
        const auto direction = static_cast<std::int64_t>(direction_);
        // [directions][batch][size] gets a leading 1, so that the direction is axis 1 and can be
        // cut out.
        const Value all = node_.as(node_.input(input), form_of(dims).shape);
        return cut(node_, all, dims, 1, direction, direction + 1);
    }

    Value curve(Op type, Value value) { return node_.layer(type, {value}).output(); }
    Value product(Value a, Value b) { return combine(node_, Method::kProduct, {{a, state_dims_}, {b, state_dims_}}); }

    // Takes the states one step on. The old hidden_ is read before it is replaced, and the new
    // cell must be there before the new hidden state, which is made from it.
    void advance(Value sums) {
        const Dims all{1, 1, batch_, std::int64_t{kGates} * size_}, three{1, 1, batch_, 3 * size_};
        if (hidden_) {
            // The biases are already in the sums of the inputs, so this product adds zeros.
            const std::vector<float> none(kGates * static_cast<std::size_t>(size_));
            sums = combine(node_, Method::kSum, {{sums, all}, {multiply_rows(node_, *hidden_, part(2), none), all}});
        }
        // Input, output and forget gates lie next to each other and share one sigmoid; the last
        // quarter goes through tanh. For a size of 16 the cuts are at 48, then at 16 and 32.
        const std::vector<Value> two = cut_at(node_, sums, all, 3, {3 * size_});
        const std::vector<Value> gates = cut_at(node_, curve(Op::Sigmoid, two[0]), three, 3, {size_, 2 * size_});
        const Value added = product(gates[0], curve(Op::TanH, two[1]));
        // Without an earlier cell there is nothing to forget, and what is added is the whole cell.
        cell_ = cell_ ? combine(node_, Method::kSum, {{product(gates[2], *cell_), state_dims_}, {added, state_dims_}})
                      : added;
        hidden_ = product(gates[1], curve(Op::TanH, *cell_));
    }

    Node& node_;
    std::size_t direction_;
    std::int64_t steps_, batch_, size_;
    // Has to stay below batch_ and size_: members are initialised in the order of their
    // declaration, and this one is made from those two.
    Dims state_dims_;
    std::optional<Value> hidden_, cell_;
    std::vector<Operand> outputs_;
};

void lstm(Node& node) {
    if (node.has(4) || node.has(7)) node.refuse("its sequences have lengths of their own, or its gates see the cell");
    if (node.integer("layout", 0) != 0 || node.integer("input_forget", 0) != 0 || node.real("clip", 0) != 0 ||
        !node.repeats("activations", {"Sigmoid", "Tanh", "Tanh"}))
        node.refuse("it is of an unusual kind");
    const std::string direction = node.text("direction", "forward");
    const std::size_t directions = direction == "bidirectional" ? 2 : 1;
    std::vector<Operand> outputs, hidden, cells;
    for (std::size_t i = 0; i < directions; ++i) {
        Lstm one(node, i);
        // The second of two directions runs backwards with the second part of the weights; a lone
        // reverse one uses the first part.
        one.run(direction == "reverse" || i == 1);
        const std::int64_t steps = node.dims(0)[0], batch = node.dims(0)[1], size = node.known(2, "weights").dims[2];
        outputs.push_back({one.outputs(), {steps, 1, batch, size}});
        hidden.push_back({one.hidden(), {1, 1, batch, size}});
        cells.push_back({one.cell(), {1, 1, batch, size}});
    }
    node.give(join(node, outputs, 1));
    if (node.outputs() > 1) node.give(join(node, hidden, 1), 1);
    if (node.outputs() > 2) node.give(join(node, cells, 1), 2);
}

constexpr Operator kOperators[] = {{"LSTM", lstm}};

} // namespace

constinit const Operators kRecurrentOperators{kOperators};

} // namespace nyxe::tools
