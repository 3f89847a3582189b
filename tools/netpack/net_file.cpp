/*
 * Writes a packed net as three files and reads it back: the image under the given name, the
 * weights in .weights and a text of ports in .io. `save` ends the text with a checksum line over
 * image, weights and the text before it. `load` works that line out again from what it has read
 * and compares it before it parses a port, so parts of different nets are refused.
 */
#include "netpack/net_file.h"

#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

namespace nyxe::tools {
namespace {

using engine::Model;

void write(const std::string& file, const std::vector<std::uint8_t>& bytes) {
    std::ofstream out(file, std::ios::binary);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    // An open that failed is caught here too, since it leaves the stream in a failed state; the
    // flush brings out errors that the buffer would still hide.
    if (!out.flush()) throw std::runtime_error("cannot write " + file);
}

std::vector<std::uint8_t> read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    if (!in) throw std::runtime_error("cannot read " + file);
    return {std::istreambuf_iterator<char>(in), {}};
}

// FNV-1a over all three files.
class Checksum {
public:
    template <class Bytes> Checksum& add(const Bytes& bytes) {
        for (const auto byte : bytes) hash_ = (hash_ ^ static_cast<std::uint8_t>(byte)) * 0x100000001b3;
        hash_ = (hash_ ^ bytes.size()) * 0x100000001b3; // where one file ends and the next begins
        return *this;
    }
    std::string text() const {
        std::ostringstream out;
        out << "checksum " << std::hex << hash_ << '\n';
        return out.str();
    }

private:
    std::uint64_t hash_ = 0xcbf29ce484222325;
};

// Shared by `save` and `load`, so that the order of the parts and the form of the line are the
// same on both ways.
std::string last_line(const Model& model, const std::string& description) {
    return Checksum().add(model.image).add(model.weights).add(description).text();
}

// One line for each port, such as `input T 1 3 224 224 : data`, where T is the type. The name
// stands last, so it may contain spaces.
std::string describe(const PackedNet& net) {
    std::ostringstream out;
    const auto list = [&](const char* kind, const std::vector<Port>& ports) {
        for (const Port& port : ports) {
            out << kind << ' ' << port.type;
            for (const std::int64_t extent : port.dims) out << ' ' << extent;
            out << " : " << port.name << '\n';
        }
    };
    list("input", net.inputs);
    list("output", net.outputs);
    return out.str();
}

} // namespace

void save(const PackedNet& net, const std::string& file) {
    write(file, net.model.image);
    write(file + ".weights", net.model.weights);
    const std::string description = describe(net), all = description + last_line(net.model, description);
    write(file + ".io", {all.begin(), all.end()});
}

PackedNet load(const std::string& file) {
    PackedNet net{{read(file), read(file + ".weights")}, {}, {}};
    const std::vector<std::uint8_t> bytes = read(file + ".io");
    const std::string text(bytes.begin(), bytes.end());
    // The last occurrence counts, because a port's name may contain the same word.
    const std::size_t end = text.rfind("checksum ");
    // The rest of the text is compared whole, its line break included, so anything cut off or
    // appended is noticed.
    if (end == std::string::npos || text.substr(end) != last_line(net.model, text.substr(0, end)))
        throw std::runtime_error(file + ", its .weights and its .io are damaged, or do not belong together");
    std::istringstream in(text.substr(0, end));
    for (std::string line; std::getline(in, line);) {
        // The first separator ends the numbers; a name that contains another one stays whole.
        const std::size_t colon = line.find(" : ");
        std::istringstream words(line.substr(0, colon));
        std::string kind;
        Port port;
        words >> kind >> port.type;
        for (std::int64_t extent; words >> extent;) port.dims.push_back(extent);
        // Must come before the name is cut out: without a separator, `colon + 3` would wrap round
        // to 2 and take the wrong text.
        if (colon == std::string::npos || (kind != "input" && kind != "output"))
            throw std::runtime_error(file + ".io is damaged");
        port.name = line.substr(colon + 3);
        (kind == "input" ? net.inputs : net.outputs).push_back(port);
    }
    return net;
}

} // namespace nyxe::tools
