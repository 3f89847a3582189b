#include "netpack/net_file.h"

#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

namespace nyxe::tools {
namespace {

void write(const std::string& file, const std::vector<std::uint8_t>& bytes) {
    std::ofstream out(file, std::ios::binary);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    if (!out.flush()) throw std::runtime_error("cannot write " + file);
}

std::vector<std::uint8_t> read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    if (!in) throw std::runtime_error("cannot read " + file);
    return {std::istreambuf_iterator<char>(in), {}};
}

} // namespace

void save(const PackedNet& net, const std::string& file) {
    write(file, net.model.image);
    write(file + ".weights", net.model.weights);
    std::ofstream out(file + ".io");
    const auto list = [&](const char* kind, const std::vector<Port>& ports) {
        for (const Port& port : ports) {
            out << kind << ' ' << port.type;
            for (const std::int64_t extent : port.dims) out << ' ' << extent;
            out << " : " << port.name << '\n';
        }
    };
    list("input", net.inputs);
    list("output", net.outputs);
    if (!out.flush()) throw std::runtime_error("cannot write " + file + ".io");
}

PackedNet load(const std::string& file) {
    PackedNet net{{read(file), read(file + ".weights")}, {}, {}};
    std::ifstream in(file + ".io");
    if (!in) throw std::runtime_error("cannot read " + file + ".io");
    for (std::string line; std::getline(in, line);) {
        const std::size_t colon = line.find(" : ");
        std::istringstream words(line.substr(0, colon));
        std::string kind;
        Port port;
        words >> kind >> port.type;
        for (std::int64_t extent; words >> extent;) port.dims.push_back(extent);
        if (colon == std::string::npos || (kind != "input" && kind != "output"))
            throw std::runtime_error(file + ".io is damaged");
        port.name = line.substr(colon + 3);
        (kind == "input" ? net.inputs : net.outputs).push_back(port);
    }
    return net;
}

} // namespace nyxe::tools
