// netpack NET OUT [--runner cpu|opencl] [--type f32|f16|u8] [--calibrate FOLDER] [--constant INPUT=FILE.pb]...
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "netpack/denoiser_exporter.h"
#include "netpack/net_file.h"
#include "netrun/picture.h"
#include "netrun/quantise.h"

namespace {

using namespace nyxe::tools;

constexpr char kUsage[] =
    "netpack NET OUT [--runner cpu|opencl] [--type f32|f16|u8] [--calibrate FOLDER]\n"
    "        [--constant INPUT=FILE.pb]...\n\n"
    "Turns NET, an ONNX file or a denoiser of the tensor processor (.upna), into a model image for the\n"
    "neural engine: OUT, OUT.weights and OUT.io.\n"
    "On the GPU (opencl) tensors and weights may have 16 bits, which take half the memory.\n"
    "On the processor (cpu) they may be bytes (u8). FOLDER then holds typical inputs, pictures or tensors.\n";

struct Arguments {
    std::string source, target;
    PackOptions options;
    std::map<std::string, Array> constants;
    bool bytes = false;
    std::string examples;
};

std::uint32_t runner(const std::string& name) {
    if (name == "cpu") return nyxe::engine::kRunnerCpu;
    if (name == "opencl") return nyxe::engine::kRunnerOpenCl;
    throw std::runtime_error("there is no runner '" + name + "'");
}

Arguments read_arguments(int count, char** words) {
    Arguments result;
    for (int i = 1; i < count; ++i) {
        const std::string word = words[i];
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
            result.options.half = type == "f16";
            result.bytes = type == "u8";
        } else if (word == "--calibrate") {
            result.examples = value();
        } else if (word == "--constant") {
            const std::string pair = value();
            const std::size_t equals = pair.find('=');
            if (equals == std::string::npos) throw std::runtime_error("--constant needs INPUT=FILE.pb");
            result.constants[pair.substr(0, equals)] = read_array(pair.substr(equals + 1));
        } else if (word.starts_with("--")) {
            throw std::runtime_error("unknown option " + word);
        } else {
            std::string& place = result.source.empty() ? result.source : result.target;
            if (!place.empty()) throw std::runtime_error("too many files");
            place = word;
        }
    }
    if (result.target.empty()) throw std::runtime_error("which file, and where to?");
    if (result.options.half && result.options.runner != nyxe::engine::kRunnerOpenCl)
        throw std::runtime_error("only the GPU runs networks of 16 bits");
    if (result.bytes && result.options.runner != nyxe::engine::kRunnerCpu)
        throw std::runtime_error("only the processor runs networks of bytes");
    if (result.bytes == result.examples.empty()) throw std::runtime_error("--type u8 and --calibrate go together");
    return result;
}

// The net in bytes, by what its tensors hold for the examples.
PackedNet in_bytes(const PackedNet& floats, const std::string& folder) {
    if (floats.inputs.size() != 1) throw std::runtime_error("only nets of one input can be calibrated");
    std::vector<Range> ranges;
    NetRun net(floats);
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        net.set_input(0, read_input(file.path().string(), floats.inputs[0]));
        net.measure(ranges);
    }
    if (ranges.empty()) throw std::runtime_error(folder + " is empty");
    return quantise(floats, ranges);
}

onnx::ModelProto read_model(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    if (file.ends_with(".upna")) {
        const std::vector<std::uint8_t> blob{std::istreambuf_iterator<char>(in), {}};
        return DenoiserExporter(blob).model();
    }
    onnx::ModelProto model;
    if (!in || !model.ParseFromIstream(&in) || !model.has_graph()) throw std::runtime_error(file + " is no ONNX file");
    return model;
}

} // namespace

int main(int count, char** words) {
    if (count == 2 && std::strcmp(words[1], "--help") == 0) return std::fputs(kUsage, stdout), 0;
    try {
        const Arguments arguments = read_arguments(count, words);
        const PackedNet net = pack(Graph(read_model(arguments.source), arguments.constants), arguments.options);
        save(arguments.bytes ? in_bytes(net, arguments.examples) : net, arguments.target);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "netpack: %s\n", error.what());
        return 1;
    }
}
