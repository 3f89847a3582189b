// The records of a model image. The engine runs on the image in place, so these layouts are a file format:
// little-endian, every reference a byte offset from the image's start, 0 for none.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxe::engine {

struct KelN_RunnerOps;
struct KelN_Device;

struct KelN_Version {
    std::uint32_t number[4]; // the first two are those of the format, the last one is the build
    const char* date;
    const char* text;
};
inline constexpr KelN_Version kEngineVersion = {{1, 2, 0, 374}, "12/21/2021", "Telvane_KelNN_1.2.0.374_B3227"};

inline constexpr std::uint64_t kFormatVersion = kEngineVersion.number[0] | std::uint64_t{kEngineVersion.number[1]}
                                                                               << 32;
inline constexpr std::uint32_t kBuildNumber = kEngineVersion.number[3]; // of the images that our own writer makes

// The low four bits are the size of an element in bytes.
enum KelN_DataType : std::uint32_t { kF32 = 0x14, kF16 = 0x22, kU8 = 0x31, kI32 = 0x44, kU16 = 0x52 };
inline constexpr std::uint32_t element_size(std::uint32_t type) { return type & 15; }

enum KelN_Layout : std::uint32_t {
    kPlanar = 0,         // N, C, H, W
    kInterleaved = 4,    // channels innermost
    kNv21 = 16,          // a luma plane, then a plane of chroma pairs, V first
    kNv12 = 17,          // the same, U first
    kPlanar5D = 18,      // N, C, D, H, W
    kInterleaved5D = 19, // channels innermost
    kYv12 = 23,          // luma, V and U planes
    kI420 = 24,          // luma, U and V planes
    kYuv422P = 25,
    kYuyv = 26,
    kUyvy = 46,
    kYPlane = 39,
    kUPlane = 40,
    kVPlane = 41,
    kUvPlane = 42,
    kVuPlane = 43
};

// Elements of an object's own. A single one stands in `first` itself, several in an array at the offset `first`.
struct KelN_OffsetList {
    std::uint32_t first, count;
};

struct KelN_U32Array {
    std::uint32_t capacity, count, values;
};

struct KelN_Range {
    std::uint32_t offset, size;
};

// Free ranges in ascending order. Offsets start at 8.
struct KelN_FreeList {
    std::uint32_t capacity, count, ranges;
};

enum KelN_NetFlags : std::uint32_t {
    kInputsChanged = 1,
    kOutputsChanged = 2,
    kSetupNeeded = 4,
    kOwnsWorkspace = 0x20,
    kRunsSelection = 0x80,
    kHasExtension = 0x10000000
};

// The image's first bytes. After a successful create the image is the net.
struct KelN_Net {
    std::uint32_t image_size;
    std::uint32_t free_count; // ranges at the image's very end, where the engine takes room for further objects
    const KelN_RunnerOps* runner;
    std::uint64_t format_version;
    std::uint32_t weights_tag;
    std::uint32_t build_number;
    std::uint64_t model_id;
    std::uint32_t first_free;
    std::uint32_t runner_type;
    KelN_Device* device;
    std::uint8_t* weights;   // 8 bytes before the blob, so that the offset 0 can mean none
    std::uint8_t* workspace; // the same
    std::uint32_t weights_size;
    KelN_FreeList weights_list;
    std::uint32_t workspace_size;
    KelN_FreeList workspace_list;
    KelN_U32Array tensors; // those between layers
    KelN_U32Array inputs, middle, outputs;
    std::uint32_t planner;
    std::uint32_t flags;

    // The object at an offset, which must not be 0.
    template <class T> T& at(std::uint32_t offset) {
        return *reinterpret_cast<T*>(reinterpret_cast<std::uint8_t*>(this) + offset);
    }
    std::uint32_t offset_of(const void* object) const {
        return static_cast<std::uint32_t>(static_cast<const std::uint8_t*>(object) -
                                          reinterpret_cast<const std::uint8_t*>(this));
    }
    std::uint32_t element(const KelN_OffsetList& list, std::uint32_t index) {
        return list.count == 1 ? list.first : (&at<std::uint32_t>(list.first))[index];
    }
    std::uint32_t element(const KelN_U32Array& list, std::uint32_t index) {
        return (&at<std::uint32_t>(list.values))[index];
    }
};
static_assert(sizeof(KelN_Net) == 160);

// Follows the header when it has the flag kHasExtension. Later levels add fields.
struct KelN_NetExtension {
    std::uint64_t forward_argument;
    std::uint32_t level;
    std::uint32_t reserved;
    std::uint32_t key_count, keys;
    std::uint32_t reserved2[2];
    std::uint32_t values;
    std::uint32_t
        scratch; // OpenCL: size of the device's scratch buffer; CPU: the scratch tensor of cached convolutions
    // From level 1:
    void* shared_record;
    // From level 2:
    KelN_U32Array selected_inputs, selected_middle, selected_outputs;
    std::uint32_t reserved3;
};
static_assert(offsetof(KelN_NetExtension, shared_record) == 40 && sizeof(KelN_NetExtension) == 88);

inline KelN_NetExtension* extension(KelN_Net& net) {
    return (net.flags & kHasExtension) != 0 ? &net.at<KelN_NetExtension>(sizeof(KelN_Net)) : nullptr;
}

// Extents and alignments stand in the order N, C, H, W, D.
enum KelN_Axis { kN, kC, kH, kW, kD };

struct KelN_Tensor {
    std::uint32_t flags;
    std::uint32_t storage_kind; // OpenCL
    std::uint32_t block;        // between layers: 1-based block of the memory plan; constants: offset in the weights
    std::uint32_t reserved;
    std::uint32_t type;
    std::uint32_t layout;
    std::uint32_t alignment[5];
    std::uint32_t shape[5];
    float scale;
    std::int32_t zero_point;
    std::uint32_t reserved2[2];
    std::uint64_t bound; // where the data are: an address, or OpenCL's memory object
    std::uint32_t producer;
    std::uint32_t capacity; // bytes that the memory plan holds for it
    std::uint32_t reserved3[4];
};
static_assert(offsetof(KelN_Tensor, bound) == 80 && sizeof(KelN_Tensor) == 112);

// The start of every layer. Its class's parameters follow.
struct KelN_Layer {
    std::uint32_t class_word;
    std::uint32_t environment;
    KelN_OffsetList outputs, inputs, constants;
};
static_assert(sizeof(KelN_Layer) == 32);

// An input or output of the net, and the caller's buffer behind it.
struct KelN_IOLayer {
    KelN_Layer layer;
    void* data;
    std::uint32_t type;
    std::uint32_t layout;
    std::uint32_t alignment[4]; // of the buffer's rows, planes and so on outwards
    std::uint32_t reserved;
    std::uint32_t shape[5];
    // Input layers only:
    std::uint32_t reserved2[2];
    float scale;
    std::int32_t zero_point;
};
static_assert(offsetof(KelN_IOLayer, shape) == 68 && sizeof(KelN_IOLayer) == 104);

// The start of every operator environment. Operators with scratch memory keep its place and size here.
struct KelN_OpEnv {
    std::uint32_t class_word;
    std::uint32_t scratch; // offset in the planner's region
    std::uint32_t words[8];
};
static_assert(sizeof(KelN_OpEnv) == 40);

// Places the tensors of a CPU net in its workspace.
struct KelN_MemPlanner {
    std::uint32_t class_word;
    std::uint32_t total;
    std::uint32_t region;    // offset in the workspace
    std::uint32_t free_list; // while a net is built
    std::uint32_t blocks;    // the same
    KelN_OffsetList starts;
};
static_assert(sizeof(KelN_MemPlanner) == 28);

struct KelN_WeightsHeader {
    std::uint64_t format_version;
    std::uint32_t weights_tag;
    std::uint32_t build_number;
    std::uint64_t model_id;
    std::uint8_t reserved[104];
};
static_assert(sizeof(KelN_WeightsHeader) == 128);

} // namespace nyxe::engine
