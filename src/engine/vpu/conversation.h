// One request to an algorithm on the VPU, with the stream that it takes. All of it is given back at the end.
#pragma once

#include <span>

#include "engine/vpu/records.h"
#include "vpu/vpu.h"

namespace nyxe::engine {

class VpuConversation {
public:
    explicit VpuConversation(const char* algorithm);
    ~VpuConversation();
    VpuConversation(const VpuConversation&) = delete;
    VpuConversation& operator=(const VpuConversation&) = delete;

    // One port after the other. Memory that the VPU cannot see is left out.
    void attach(std::uint32_t port, std::span<const KelN_VpuBufferRef> buffers);

    // Waits for the algorithm to end. False when it could not be asked, or did not finish.
    template <class Record> bool run(const Record& record) {
        const KelN_VpuProperties<Record> properties{record};
        return run(&properties, sizeof properties);
    }

private:
    bool run(const void* properties, std::size_t size);

    VpuStream* stream_ = nullptr;
    VpuRequest* request_ = nullptr;
};

} // namespace nyxe::engine
