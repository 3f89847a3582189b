// netpack NET OUT [--runner cpu|opencl] [--type f32|f16|u8] [--calibrate FOLDER] [--shape INPUT=1x3x320x480]...
//         [--constant INPUT=FILE.pb]...
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

#include "netpack/denoiser_exporter.h"
#include "netpack/net_file.h"
#include "netpack/onnx_file.h"
#include "netrun/picture.h"
#include "netrun/quantise.h"

namespace {

using namespace nyxe::tools;

constexpr char kUsage[] =
    "netpack NET OUT [--runner cpu|opencl] [--type f32|f16|u8] [--calibrate FOLDER]\n"
    "        [--shape INPUT=1x3x320x480]... [--constant INPUT=FILE.pb]...\n\n"
    "Turns NET, an ONNX file or a denoiser of the tensor processor (.upna), into a model image for the\n"
    "neural engine: OUT, OUT.weights and OUT.io.\n"
    "Sizes that the file leaves open have to be given with --shape.\n"
    "On the GPU (opencl) tensors and weights may have 16 bits, which take half the memory.\n"
    "On the processor (cpu), where a net runs on one core, they may be bytes (u8). FOLDER then holds typical\n"
    "inputs, pictures or tensors. Layers that have no form in bytes stay in floats.\n";

// bytes stands apart from the options for pack because the net is packed in floats first and
// turned into bytes afterwards, by what the files in examples show.
struct Arguments {
    std::string source, target;
    PackOptions options;
    std::map<std::string, Array> constants;
    std::map<std::string, Dims> shapes;
    bool bytes = false;
    std::string examples;
};

std::uint32_t runner(const std::string& name) {
    if (name == "cpu") return nyxe::engine::kRunnerCpu;
    if (name == "opencl") return nyxe::engine::kRunnerOpenCl;
    throw std::runtime_error("there is no runner '" + name + "'");
}

// "INPUT=WHAT", of which names may contain the sign.
std::pair<std::string, std::string> read_pair(const std::string& option, const std::string& text) {
    // The last sign divides, so "a=b=1x3" is the shape 1x3 for the input "a=b". In return, WHAT
    // cannot contain the sign itself.
    const std::size_t equals = text.rfind('=');
    if (equals == std::string::npos) throw std::runtime_error(option + " needs INPUT=...");
    return {text.substr(0, equals), text.substr(equals + 1)};
}

// "1x3x320x480"
Dims read_dims(const std::string& text) {
    Dims dims;
    std::istringstream in(text);
    for (std::string extent; std::getline(in, extent, 'x');) {
        // The order of the tests matters: std::stoi runs only on digits, and at most nine of them,
        // so it neither throws nor overflows (999999999 still fits an int). Zero is refused, and
        // so is the gap in "1xx3".
        const bool is_number = !extent.empty() && extent.size() < 10 &&
                               extent.find_first_not_of("0123456789") == std::string::npos && std::stoi(extent) > 0;
        if (!is_number) throw std::runtime_error("'" + text + "' is no shape such as 1x3x320x480");
        dims.push_back(std::stoi(extent));
    }
    return dims;
}

Arguments read_arguments(int count, char** words) {
    Arguments result;
    for (int i = 1; i < count; ++i) {
        const std::string word = words[i];
        // Moves i on to the value, so that the loop does not take it for a word of its own.
        const auto value = [&]() -> std::string {
            if (++i == count) throw std::runtime_error(word + " needs a value");
            return words[i];
        };
        if (word == "--runner") {
            result.options.runner = runner(value());
        } else if (word == "--type") {
            const std::string type = value();
            if (type != "f32" && type != "f16" && type != "u8")
                throw std::runtime_error("there is no type '" + type + "'");
            // Both flags are set each time, so if --type is repeated, the last one counts and no
            // flag of an earlier one remains.
            result.options.half = type == "f16";
            result.bytes = type == "u8";
        } else if (word == "--calibrate") {
            result.examples = value();
        } else if (word == "--constant") {
            const auto [input, file] = read_pair(word, value());
            result.constants[input] = read_array(file);
        } else if (word == "--shape") {
            const auto [input, shape] = read_pair(word, value());
            result.shapes[input] = read_dims(shape);
        } else if (word.starts_with("--")) {
            throw std::runtime_error("unknown option " + word);
        } else {
            // The first file fills source and the second target. With a third, place is target
            // again, which is no longer empty.
            std::string& place = result.source.empty() ? result.source : result.target;
            if (!place.empty()) throw std::runtime_error("too many files");
            place = word;
        }
    }
    // source is filled first, so an empty target covers a missing source as well. These checks
    // wait until all words are read, since options may come in any order.
    if (result.target.empty()) throw std::runtime_error("which file, and where to?");
    if (result.options.half && result.options.runner != nyxe::engine::kRunnerOpenCl)
        throw std::runtime_error("only the GPU runs networks of 16 bits");
    if (result.bytes && result.options.runner != nyxe::engine::kRunnerCpu)
        throw std::runtime_error("only the processor runs networks of bytes");
    // Both sides are true for u8 without a folder, and both false for a folder without u8; either
    // way one half is missing.
    if (result.bytes == result.examples.empty()) throw std::runtime_error("--type u8 and --calibrate go together");
    return result;
}

// The net in bytes, by what its tensors hold for the examples.
PackedNet in_bytes(const PackedNet& floats, const std::string& folder) {
    // Each file of the folder is one example for one input, so there would be nothing to feed a
    // second one with.
    if (floats.inputs.size() != 1) throw std::runtime_error("only nets of one input can be calibrated");
    // One list goes through the runs of all examples, and quantise reads it after the last. If it
    // is still empty then, no file was run.
    std::vector<Range> ranges;
    NetRun net(floats);
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        net.set_input(0, read_input(file.path().string(), floats.inputs[0]));
        net.measure(ranges);
    }
    if (ranges.empty()) throw std::runtime_error(folder + " is empty");
    return quantise(floats, ranges);
}

// Merely a warning; the net is written all the same. Inputs that were given as constants are not
// among graph.inputs() and are not mentioned.
void tell_of_whole_numbers(const Graph& graph) {
    for (const Port& port : graph.inputs())
        if (port.type == onnx::TensorProto::INT64 || port.type == onnx::TensorProto::INT32)
            std::fprintf(stderr,
                         "netpack: '%s' has whole numbers. The net computes in floats, which are exact up to %.0f.\n",
                         port.name.c_str(), kMostWhole);
}

// The ending of the name decides, in lower case. A denoiser is read whole as raw bytes and becomes
// an ONNX model in memory, so that all later steps are the same for both kinds.
onnx::ModelProto read_source(const std::string& file) {
    if (!file.ends_with(".upna")) return read_model(file);
    std::ifstream in(file, std::ios::binary);
    const std::vector<std::uint8_t> blob{std::istreambuf_iterator<char>(in), {}};
    return DenoiserExporter(blob).model();
}

} // namespace

int main(int count, char** words) {
    // Has to come before read_arguments, which would refuse --help as an unknown option.
    if (count == 2 && std::strcmp(words[1], "--help") == 0) return std::fputs(kUsage, stdout), 0;
    try {
        const Arguments arguments = read_arguments(count, words);
        const Graph graph(read_source(arguments.source), arguments.constants, arguments.shapes);
        const PackedNet net = pack(graph, arguments.options);
        tell_of_whole_numbers(graph);
        // Saving comes last, so whatever fails in reading, packing or calibrating ends the program
        // before save is called.
        save(arguments.bytes ? in_bytes(net, arguments.examples) : net, arguments.target);
        return 0;
    } catch (const std::bad_alloc&) {
        std::fputs("netpack: this machine has too little memory for the net\n", stderr);
        return 1;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "netpack: %s\n", error.what());
        return 1;
    }
}
