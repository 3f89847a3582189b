/*
 * Leads one request through its life on the VPU: the constructor opens a stream and obtains the
 * request, attach adds buffers, and run sends it off and waits. If any step of the constructor
 * fails, the request stays null; attach then adds nothing and run returns false, so callers need
 * only look at the result of run.
 */
#include "engine/vpu/conversation.h"

#include "engine/vpu/ion_buffers.h"
#include "engine/vpu/libraries.h"

namespace nyxe::engine {

VpuConversation::VpuConversation(const char* algorithm) {
    const VpuLibraries* libraries = vpu_libraries();
    if (libraries != nullptr) stream_ = libraries->create_stream();
    VpuAlgorithm* found = stream_ != nullptr ? stream_->find_algorithm(algorithm) : nullptr;
    if (found != nullptr) request_ = stream_->obtain_request(found, 0);
}

VpuConversation::~VpuConversation() {
    // The request goes back to its stream before the stream ends.
    if (request_ != nullptr) stream_->return_request(request_);
    if (stream_ != nullptr) stream_->end();
}

void VpuConversation::attach(std::uint32_t port, std::span<const KelN_VpuBufferRef> buffers) {
    for (const KelN_VpuBufferRef& buffer : buffers) {
        // A share of 0 means that the address is not the start of an ION buffer.
        const std::uint32_t share = KelN_Vpu_IonShareFd(buffer.address);
        if (request_ != nullptr && share != 0 && buffer.size != 0)
            request_->attach({.share = share,
                              .bytes = buffer.size,
                              .capacity = buffer.size,
                              .plane_bytes = buffer.size,
                              .port = port});
        // Counts on for a buffer that was left out too, so the others keep their ports: from port
        // 3 on, the third buffer has 5 even if the second was skipped.
        ++port;
    }
}

bool VpuConversation::run(const void* properties, std::size_t size) {
    // Stops at the first step that fails, so there is no waiting for a request that was not
    // accepted.
    return request_ != nullptr && request_->set_properties(properties, size) && request_->set_options({}) &&
           stream_->submit(request_, 1) && stream_->wait(request_);
}

} // namespace nyxe::engine
