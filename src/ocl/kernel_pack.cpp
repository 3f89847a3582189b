/*
 * Writes and reads the file of ready-made GPU programs. write builds the index in memory, with
 * each binary's place and checksum, and then puts header, index and binaries one after another.
 * load goes the same way back and checks each part before it relies on it: header, index, device
 * identity, then each wanted binary. Both sides share the structs and checksum(), so a change to
 * either makes existing packs unreadable and calls for a new kMagic.
 */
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

// File: this header, the index, the binaries. The index has the device's identity and, for each program, four fields; a
// field is a 32-bit length and that many bytes.
struct Header {
    // The struct goes to the file as it lies in memory, 32 bytes without gaps and in the machine's
    // byte order.
    char magic[8];
    std::uint64_t sources;  // kKernelSources
    std::uint64_t size;     // of the index
    std::uint64_t checksum; // of the same
};
constexpr char kMagic[8] = {'N', 'Y', 'X', 'E', 'K', 'P', '0', '3'};

// A program's last field: where its binary lies behind the index.
struct Place {
    // The offset counts from the end of the index, so write can fill it in before the index has
    // its final length.
    std::uint64_t offset, size, checksum;
};

// FNV-1a over 64-bit words; the last one is filled up with zeros.
std::uint64_t checksum(std::span<const std::uint8_t> bytes) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (std::size_t at = 0; at < bytes.size(); at += sizeof(std::uint64_t)) {
        std::uint64_t word = 0;
        // With 12 bytes the second round copies the last 4 and leaves the rest of the word zero.
        // Trailing zeros can thus go unnoticed by the sum, but lengths are stored separately.
        std::memcpy(&word, bytes.data() + at, std::min(sizeof(word), bytes.size() - at));
        hash = (hash ^ word) * 0x100000001b3;
    }
    return hash;
}

// "flow" becomes 8 bytes, four of length and four of text. The length must fit 32 bits; binaries
// do not pass through here, and their sizes have 64 bits in Place.
template <class Field> void append(Bytes& out, const Field& field) {
    const auto length = static_cast<std::uint32_t>(field.size());
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(&length);
    out.insert(out.end(), bytes, bytes + sizeof(length));
    out.insert(out.end(), field.begin(), field.end());
}

// Only a view: the bytes must outlive the reader.
class Reader {
public:
    explicit Reader(std::span<const std::uint8_t> bytes) : rest_(bytes) {}

    bool at_end() const { return rest_.empty(); }

    template <class Field> bool take(Field& field) {
        std::uint32_t length = 0;
        if (rest_.size() < sizeof(length)) return false;
        std::memcpy(&length, rest_.data(), sizeof(length));
        rest_ = rest_.subspan(sizeof(length));
        // Compared with what is left after the length itself. After a failure the reader may stand
        // in the middle of a field, so the caller has to stop.
        if (rest_.size() < length) return false;
        field.assign(rest_.begin(), rest_.begin() + length);
        rest_ = rest_.subspan(length);
        return true;
    }

private:
    std::span<const std::uint8_t> rest_;
};

// Reads from the file's current position and allocates `size` bytes first, so callers check the
// size against the file beforehand. A file that ends early fails the stream.
std::optional<Bytes> read(std::ifstream& file, std::uint64_t size, std::uint64_t sum) {
    Bytes bytes(size);
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(size));
    if (!file || checksum(bytes) != sum) return std::nullopt;
    return bytes;
}

} // namespace

std::string TensorForm::suffix() const {
    if (lanes == 0) return {};
    return std::string(images ? "_image" : "_buffer") + (half ? "_half" : "");
}

// Starts with a blank so that it can be appended to other options: buffers of 16 bits with 4 lanes
// give " -D LANES=4 -D HALF".
std::string TensorForm::options() const {
    if (lanes == 0) return {};
    return " -D LANES=" + std::to_string(lanes) + (images ? " -D IMAGE" : "") + (half ? " -D HALF" : "");
}

std::vector<TensorForm> tensor_forms(const Device& device) {
    const bool pocl = device.vendor == Vendor::kPocl;
    const int lanes = pocl ? 16 : 4;
    std::vector<TensorForm> forms;
    if (device.vendor != Vendor::kQualcomm) forms = {{false, false, lanes}, {false, true, lanes}};
    // Images always have 4 lanes, one texel. PoCL thus ends up with three forms, Adreno with one,
    // others with two.
    if (device.vendor == Vendor::kQualcomm || pocl) forms.push_back({true, false, 4});
    return forms;
}

std::shared_ptr<const KernelPack> KernelPack::load(const std::string& path, const Device& device,
                                                   std::string_view names) {
    const auto refuse = [&](const char* reason) {
        log_line("Error: kernel pack %s %s\n", path.c_str(), reason);
        return nullptr;
    };
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    std::ifstream file(path, std::ios::binary);
    if (error || !file) return refuse("is missing.");

    Header header;
    file.read(reinterpret_cast<char*>(&header), sizeof(header));
    if (!file) return refuse("is damaged.");
    if (std::memcmp(header.magic, kMagic, sizeof(kMagic)) != 0 || header.sources != kKernelSources)
        return refuse("was made for another version of the library.");
    // The subtraction cannot wrap, as a whole header has just been read.
    if (header.size > size - sizeof(header)) return refuse("is damaged.");
    const std::uint64_t binaries = sizeof(header) + header.size;
    const std::optional<Bytes> index = read(file, header.size, header.checksum);
    if (!index) return refuse("is damaged.");

    Reader reader(*index);
    std::string identity;
    if (!reader.take(identity)) return refuse("is damaged.");
    if (identity != device.identity()) return refuse("was made for another device or driver.");

    auto pack = std::make_shared<KernelPack>();
    while (!reader.at_end()) {
        PackedProgram program;
        Bytes field;
        Place place;
        if (!reader.take(program.name) || !reader.take(program.options) || !reader.take(program.kernels) ||
            !reader.take(field) || field.size() != sizeof(place))
            return refuse("is damaged.");
        // Skipped only after all four fields are taken, so the reader stands at the next program.
        // Skipped binaries are neither read nor checked.
        if (!program.name.starts_with(names)) continue;
        std::memcpy(&place, field.data(), sizeof(place));
        // The offset is tested first so that the second subtraction cannot wrap. With 100 bytes
        // behind the index, offset 60 passes, but size 50 exceeds the remaining 40.
        if (place.offset > size - binaries || place.size > size - binaries - place.offset) return refuse("is damaged.");
        file.seekg(static_cast<std::streamoff>(binaries + place.offset));
        std::optional<Bytes> binary = read(file, place.size, place.checksum);
        if (!binary) return refuse("is damaged.");
        program.binary = std::move(*binary);
        pack->programs_.push_back(std::move(program));
    }
    return pack;
}

bool KernelPack::write(const std::string& path, const Device& device, std::span<const PackedProgram> programs) {
    Bytes index;
    append(index, device.identity());
    std::uint64_t offset = 0;
    for (const PackedProgram& program : programs) {
        append(index, program.name);
        append(index, program.options);
        append(index, program.kernels);
        const Place place = {offset, program.binary.size(), checksum(program.binary)};
        append(index, std::span(reinterpret_cast<const std::uint8_t*>(&place), sizeof(place)));
        offset += place.size;
    }
    Header header = {{}, kKernelSources, index.size(), checksum(index)};
    std::memcpy(header.magic, kMagic, sizeof(kMagic));

    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    const auto put = [&](const void* bytes, std::size_t size) {
        file.write(static_cast<const char*>(bytes), static_cast<std::streamsize>(size));
    };
    put(&header, sizeof(header));
    put(index.data(), index.size());
    // Must keep the order of the loop above, whose offsets are running sums: binaries of 100 and
    // 50 bytes lie at 0 and 100.
    for (const PackedProgram& program : programs) put(program.binary.data(), program.binary.size());
    // Closing flushes what is still buffered, so a full disk may show only here. A file that could
    // not be opened also ends as false.
    file.close();
    return file.good();
}

std::string pack_path() {
    Dl_info info = {};
    if (dladdr(reinterpret_cast<const void*>(&pack_path), &info) == 0 || info.dli_fname == nullptr) return kPackName;
    const std::string file = info.dli_fname;
    const std::size_t slash = file.rfind('/');
    // "/a/b/libx.so" gives the pack in "/a/b/". Without a slash the bare name is left, which is
    // relative to the working directory.
    return slash == file.npos ? kPackName : file.substr(0, slash + 1) + kPackName;
}

} // namespace nyxe::ocl
