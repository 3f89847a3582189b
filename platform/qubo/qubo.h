// The library that runs networks on the signal processor: its methods, and the records that go there and back through
// FastRPC. The first buffer that goes there is the method's record; the first one that comes back is a QuboCreated, or
// else a status of four bytes.
#pragma once

#include <cstdint>

inline constexpr char kQuboLibrary[] = "qubo_1_1";

// In brackets what goes there [after the record] -> [comes back].
enum class KelN_DspRpcMethod : std::uint32_t {
    Init,           // nothing comes back
    Create,         // [model image, weights]
    Execute1,       // [tensors, one input] -> [one output]
    Execute4,       // the same with four
    Execute8,       // and with eight; those that a net does not have are empty
    Release,        //
    QueryTensors,   // [tensors] -> [the same with the shapes of the outputs]
    SetBuffer,      // [any bytes]
    ExchangeBuffer, // [any bytes] -> [others]
    SetU32,         //
    SetParam        //
};

// An input or output of a net. They travel as one array, inputs first.
struct KelN_RemoteTensorDesc {
    std::uint64_t data = 0; // address in the caller's process, 0 for none
    std::uint32_t dims[5] = {};
    std::uint32_t quanta[4] = {}; // to multiples of which the data are padded, from the innermost extent outwards
    std::uint32_t type;
    std::uint32_t layout;
    float scale;
    std::int32_t zero_point;
    std::uint32_t reserved = 0;
};
static_assert(sizeof(KelN_RemoteTensorDesc) == 64);

struct QuboInit {
    std::uint32_t arguments[3];
};

struct QuboCreate {
    std::uint32_t model_bytes, weights_bytes, workspace_bytes;
};

struct QuboCreated {
    std::uint64_t context; // names the net in all other calls
    std::uint32_t second, reserved;
};

template <int kSlots> struct QuboExecute {
    std::uint64_t context;
    std::uint32_t tensors;
    std::uint32_t input_bytes[kSlots] = {}, output_bytes[kSlots] = {};
    std::uint32_t reserved = 0;
};
static_assert(sizeof(QuboExecute<1>) == 24 && sizeof(QuboExecute<4>) == 48 && sizeof(QuboExecute<8>) == 80);

struct QuboRelease {
    std::uint64_t context;
};

// QueryTensors, SetBuffer, ExchangeBuffer and SetU32.
struct QuboRequest {
    std::uint64_t context;
    std::uint32_t value;          // tensors, bytes, or the number itself
    std::uint32_t comes_back = 0; // the first two once more, if they do
};

struct QuboParam {
    std::uint64_t context;
    std::uint32_t key, reserved = 0;
    std::uint64_t value;
    std::uint32_t type, reserved2 = 0;
};
static_assert(sizeof(QuboParam) == 32);
