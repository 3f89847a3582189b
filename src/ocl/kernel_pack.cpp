#include "ocl/kernel_pack.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>

#include <dlfcn.h>

namespace nyxe::ocl {
namespace {

using Bytes = std::vector<std::uint8_t>;

// File: this header, then the device's identity and, for each program, its four fields; a field is a 32-bit length
// and that many bytes.
struct Header {
    char magic[8];
    std::uint64_t size;     // of all that follows the header
    std::uint64_t checksum; // of the same
};
constexpr char kMagic[8] = {'N', 'Y', 'X', 'E', 'K', 'P', '0', '1'};

// FNV-1a over 64-bit words; the last one is filled up with zeros.
std::uint64_t checksum(std::span<const std::uint8_t> bytes) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (std::size_t at = 0; at < bytes.size(); at += sizeof(std::uint64_t)) {
        std::uint64_t word = 0;
        std::memcpy(&word, bytes.data() + at, std::min(sizeof(word), bytes.size() - at));
        hash = (hash ^ word) * 0x100000001b3;
    }
    return hash;
}

template <class Field> void append(Bytes& out, const Field& field) {
    const auto length = static_cast<std::uint32_t>(field.size());
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(&length);
    out.insert(out.end(), bytes, bytes + sizeof(length));
    out.insert(out.end(), field.begin(), field.end());
}

class Reader {
public:
    explicit Reader(std::span<const std::uint8_t> bytes) : rest_(bytes) {}

    bool at_end() const { return rest_.empty(); }

    template <class Field> bool take(Field& field) {
        std::uint32_t length = 0;
        if (rest_.size() < sizeof(length)) return false;
        std::memcpy(&length, rest_.data(), sizeof(length));
        rest_ = rest_.subspan(sizeof(length));
        if (rest_.size() < length) return false;
        field.assign(rest_.begin(), rest_.begin() + length);
        rest_ = rest_.subspan(length);
        return true;
    }

private:
    std::span<const std::uint8_t> rest_;
};

std::optional<Bytes> read_file(const std::string& path) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    if (error) return std::nullopt;
    Bytes bytes(size);
    std::ifstream file(path, std::ios::binary);
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    if (!file) return std::nullopt;
    return bytes;
}

} // namespace

std::shared_ptr<const KernelPack> KernelPack::load(const std::string& path, const Device& device) {
    const auto refuse = [&](const char* reason) {
        log_line("Error: kernel pack %s %s\n", path.c_str(), reason);
        return nullptr;
    };
    const std::optional<Bytes> file = read_file(path);
    if (!file) return refuse("is missing.");

    Header header;
    if (file->size() < sizeof(header)) return refuse("is damaged.");
    std::memcpy(&header, file->data(), sizeof(header));
    const std::span<const std::uint8_t> body = std::span(*file).subspan(sizeof(header));
    if (std::memcmp(header.magic, kMagic, sizeof(kMagic)) != 0 || header.size != body.size() ||
        header.checksum != checksum(body))
        return refuse("is damaged.");

    Reader reader(body);
    std::string identity;
    if (!reader.take(identity)) return refuse("is damaged.");
    if (identity != device.identity()) return refuse("was made for another device or driver.");

    auto pack = std::make_shared<KernelPack>();
    while (!reader.at_end()) {
        PackedProgram& program = pack->programs_.emplace_back();
        if (!reader.take(program.name) || !reader.take(program.options) || !reader.take(program.kernels) ||
            !reader.take(program.binary))
            return refuse("is damaged.");
    }
    return pack;
}

bool KernelPack::write(const std::string& path, const Device& device, std::span<const PackedProgram> programs) {
    Bytes body;
    append(body, device.identity());
    for (const PackedProgram& program : programs) {
        append(body, program.name);
        append(body, program.options);
        append(body, program.kernels);
        append(body, program.binary);
    }
    Header header = {{}, body.size(), checksum(body)};
    std::memcpy(header.magic, kMagic, sizeof(kMagic));

    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file.write(reinterpret_cast<const char*>(&header), sizeof(header));
    file.write(reinterpret_cast<const char*>(body.data()), static_cast<std::streamsize>(body.size()));
    file.close();
    return file.good();
}

std::string pack_path() {
    Dl_info info = {};
    if (dladdr(reinterpret_cast<const void*>(&pack_path), &info) == 0 || info.dli_fname == nullptr) return kPackName;
    const std::string file = info.dli_fname;
    const std::size_t slash = file.rfind('/');
    return slash == file.npos ? kPackName : file.substr(0, slash + 1) + kPackName;
}

} // namespace nyxe::ocl
