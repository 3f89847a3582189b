// Captures for tests of the exported functions.
#pragma once

#include "client.h"
#include "simulator/capture.h"

namespace nyxe::test {

// The least size that the library takes.
constexpr int kSmall = 528;

// A simulated capture and the client's description of it. Running it uses the frames up: copy it first.
class Shot {
public:
    explicit Shot(const tools::Capture& capture);

    ClientCapture& client();
    const std::vector<std::uint16_t>& output() const { return output_; }
    tools::Capture& capture() { return capture_; }

private:
    tools::Capture capture_;
    std::vector<std::uint16_t> output_;
    KEL_NYXE_Faces faces_{};
    ClientCapture client_{};
};

// Everything that the platform lent to the library.
struct Balance {
    long memory_blocks, memory_managers, rpc_blocks, rpc_registrations, htp_processes, htp_models;

    static Balance now();
    bool operator==(const Balance&) const = default;
};

// Sets a system property until the end of the scope.
class Property {
public:
    Property(const char* name, const char* value);
    ~Property();

private:
    const char* name_;
};

} // namespace nyxe::test
