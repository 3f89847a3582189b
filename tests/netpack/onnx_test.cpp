// ONNX's own tests: small models that others wrote, each with inputs and the outputs that they must give.
// onnx_tests.txt names those that a layer of the engine expresses. All run on the processor, and on the GPU all but
// those of the operators that it does not have.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <set>

#include "netpack/packer.h"
#include "netrun/net_run.h"

namespace nyxe::tools {

using namespace engine;

namespace {

// Runs each listed model through Graph, pack and NetRun, once on the processor and once on the
// GPU, and compares the results with the stored outputs. The same list then serves as a check on
// itself: a model of one node that can be packed fails the test if no listed model ends with its
// operator. A last test gives Graph all inputs as constants and compares whatever it computes
// without running a net.
std::vector<std::string> listed_tests() {
    std::vector<std::string> all;
    std::ifstream in(ONNX_LIST);
    for (std::string line; std::getline(in, line);) all.push_back(line);
    return all;
}

onnx::ModelProto read_model(const std::string& folder) {
    onnx::ModelProto model;
    std::ifstream in(folder + "/model.onnx", std::ios::binary);
    // Throwing ends the test at once, where an empty model would fail later and less clearly.
    if (!model.ParseFromIstream(&in)) throw std::runtime_error("no model in " + folder);
    return model;
}

// Operators of the operands' equals take all inputs while the net runs; others only the first.
bool feeds_all(const onnx::GraphProto& graph) {
    static const std::set<std::string> operators = {"Add", "Sub",  "Mul",    "Div",    "Max",      "Min",
                                                    "Sum", "Mean", "Concat", "MatMul", "MaxUnpool"};
    // Only the last node decides, so the graph needs at least one.
    return operators.count(graph.node(graph.node_size() - 1).op_type()) != 0;
}

// Pooling lacks places of the maxima there, and inputs lack bytes.
bool gpu_lacks(const std::string& message) {
    constexpr const char* kLayers[] = {"Input", "Pooling", "Pooling3D", "Unpooling"};
    // The space makes the layer the whole last word of the message, so that " Pooling" does not
    // match a message that ends with " Unpooling".
    return std::any_of(std::begin(kLayers), std::end(kLayers),
                       [&](const char* layer) { return message.ends_with(std::string(" ") + layer); });
}

void compare(const Array& result, const Array& expected) {
    // Wrong dims or a wrong type are reported and the comparison goes on; only a different count
    // stops it, as the loop indexes both.
    EXPECT_EQ(result.dims, expected.dims);
    EXPECT_EQ(result.type, expected.type);
    ASSERT_EQ(result.values.size(), expected.values.size());
    for (std::size_t i = 0; i < result.values.size(); ++i) {
        const double value = expected.values[i];
        // The difference of two equal infinities is NaN, which the check below would reject.
        if (result.values[i] == value) continue; // infinities, too
        // The tolerance is 0.001 up to a size of 1 and grows with the value from there: 2000 may
        // be off by 2.
        ASSERT_NEAR(result.values[i], value, 1e-3 * std::max(1., std::abs(value))) << i;
    }
}

struct Listed {
    std::string test;
    std::uint32_t runner;
};
// GoogleTest finds this function by its name and prints a parameter with it.
void PrintTo(const Listed& listed, std::ostream* out) { *out << listed.test; }

class OnnxTest : public ::testing::TestWithParam<Listed> {};

TEST_P(OnnxTest, GivesTheExpectedOutputs) {
    const std::string folder = ONNX_TESTS + GetParam().test;
    const onnx::ModelProto model = read_model(folder);

    const std::string data = folder + "/test_data_set_0/";
    std::map<std::string, Array> constants;
    std::vector<Array> inputs;
    std::set<std::string> initialised;
    for (const auto& tensor : model.graph().initializer()) initialised.insert(tensor.name());
    int file = 0;
    for (const auto& port : model.graph().input()) {
        // An input with an initializer has no file of its own, and the counter does not move for
        // it. With inputs a, w and b, of which w is initialised, b is read from input_1.pb.
        if (initialised.count(port.name()) != 0) continue;
        const Array array = read_array(data + "input_" + std::to_string(file++) + ".pb");
        // Inputs that are not fed become constants of the graph, so their values are known while
        // it is packed.
        if (inputs.empty() || feeds_all(model.graph()))
            inputs.push_back(array);
        else
            constants[port.name()] = array;
    }

    PackedNet packed;
    try {
        packed = pack(Graph(model, constants), {GetParam().runner});
    } catch (const MissingOperator& error) {
        const std::string message = error.what(), type = model.graph().node(model.graph().node_size() - 1).op_type();
        // The message has to name the last operator or an input, even where the test is then
        // skipped. On the processor nothing is skipped: the exception goes on and fails the test.
        EXPECT_TRUE(message.starts_with(type + " '") || message.starts_with("the input '")) << message;
        if (GetParam().runner == kRunnerOpenCl && gpu_lacks(error.what())) GTEST_SKIP() << error.what();
        throw;
    }
    NetRun net(packed);
    for (std::size_t i = 0; i < inputs.size(); ++i) net.set_input(i, inputs[i]);
    net.run();
    for (std::size_t i = 0; i < packed.outputs.size(); ++i) {
        const std::string expected_file = data + "output_" + std::to_string(i) + ".pb";
        // An output without a file is run but not compared.
        if (!std::filesystem::exists(expected_file)) continue;
        SCOPED_TRACE("output " + std::to_string(i));
        compare(net.output(i), read_array(expected_file));
    }
}

// The reference points into the model, so the model has to outlive its use. A temporary lasts
// until the end of the statement, which is enough to insert a copy into a set.
const std::string& last_operator(const onnx::ModelProto& model) {
    return model.graph().node(model.graph().node_size() - 1).op_type();
}

// The tests of a new operator belong in the list.
TEST(OnnxTests, NameEveryOperatorThatRuns) {
    std::set<std::string> named;
    for (const std::string& test : listed_tests()) named.insert(last_operator(read_model(ONNX_TESTS + test)));
    for (const auto& entry : std::filesystem::directory_iterator(std::string(ONNX_TESTS) + "node")) {
        const onnx::ModelProto model = read_model(entry.path().string());
        // With a single node, success or failure of packing can be put down to that operator.
        if (model.graph().node_size() != 1 || named.count(last_operator(model)) != 0) continue;
        try {
            // The packed net is dropped; all that counts is whether this throws.
            pack(Graph(model, {}), {kRunnerCpu});
        } catch (const std::exception&) { // what cannot be packed needs no test
            continue;
        }
        ADD_FAILURE() << last_operator(model) << " runs, but onnx_tests.txt names no test of it";
        // Adding it here reports each operator once, not for each of its models.
        named.insert(last_operator(model));
    }
}

// Whatever of the tests netpack can compute while it packs, it computes as they say.
TEST(OnnxConstants, AreComputedAsExpected) {
    std::set<std::string> computed;
    for (const auto& entry : std::filesystem::directory_iterator(std::string(ONNX_TESTS) + "node")) {
        const std::string folder = entry.path().string(), data = folder + "/test_data_set_0/";
        SCOPED_TRACE(folder);
        const onnx::ModelProto model = read_model(folder);
        // Sequences, and numbers whose files name another type than the model, are for others.
        if (std::any_of(model.graph().input().begin(), model.graph().input().end(), [](const auto& input) {
                return input.type().tensor_type().elem_type() == onnx::TensorProto::BFLOAT16 ||
                       !input.type().has_tensor_type();
            }))
            continue;
        std::map<std::string, Array> constants;
        try {
            // Every input becomes a constant, so Graph can work out results that depend on them.
            for (int i = 0; i < model.graph().input_size(); ++i)
                constants[model.graph().input(i).name()] = read_array(data + "input_" + std::to_string(i) + ".pb");
            const Graph graph(model, constants);
            for (int i = 0; i < model.graph().output_size(); ++i) {
                const Array* result = graph.constant(model.graph().output(i).name());
                // No constant means that Graph left this output to the running net, which is no
                // failure here.
                if (result == nullptr) continue;
                compare(*result, read_array(data + "output_" + std::to_string(i) + ".pb"));
                for (const auto& node : model.graph().node()) computed.insert(node.op_type());
            }
        } catch (const std::runtime_error&) { // types and operators that it does not know
        }
    }
    // Models that are skipped or throw pass silently above. This list makes sure that each of
    // these operators was really computed at least once.
    for (const char* type : {"Add",
                             "Cast",
                             "Concat",
                             "Constant",
                             "ConstantOfShape",
                             "DequantizeLinear",
                             "Div",
                             "Equal",
                             "Expand",
                             "Flatten",
                             "Gather",
                             "Mul",
                             "Range",
                             "ReduceProd",
                             "Reshape",
                             "ScatterND",
                             "Shape",
                             "Size",
                             "Slice",
                             "Split",
                             "Squeeze",
                             "Sub",
                             "Tile",
                             "Transpose",
                             "Unsqueeze",
                             "Where"})
        EXPECT_EQ(computed.count(type), 1u) << type;
}

// Pairs every listed test with one runner, so that both suites below cover the same models.
std::vector<Listed> on(std::uint32_t runner) {
    std::vector<Listed> all;
    for (const std::string& test : listed_tests()) all.push_back({test, runner});
    return all;
}

// GoogleTest allows only letters, digits and underscores in these names, so "node/test_add"
// becomes "node_test_add". Two tests that differ only in other signs would get the same name,
// which it does not accept.
std::string name_of(const ::testing::TestParamInfo<Listed>& info) {
    std::string name = info.param.test;
    // isalnum is undefined for negative values, which a plain char can have, hence the cast.
    std::replace_if(
        name.begin(), name.end(), [](char c) { return std::isalnum(static_cast<unsigned char>(c)) == 0; }, '_');
    return name;
}

INSTANTIATE_TEST_SUITE_P(Processor, OnnxTest, ::testing::ValuesIn(on(kRunnerCpu)), name_of);
INSTANTIATE_TEST_SUITE_P(Gpu, OnnxTest, ::testing::ValuesIn(on(kRunnerOpenCl)), name_of);

} // namespace
} // namespace nyxe::tools
