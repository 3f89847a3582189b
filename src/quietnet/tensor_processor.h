// The phone maker's runtime for networks on the tensor processor. Not every phone has one.
#pragma once

#include <future>

#include "qnnhtp/qnnhtp.h"

namespace nyxe::quietnet {

// Call any entry without a check: where there is no runtime, it answers kUnavailable.
struct TensorProcessor {
    decltype(&::KelHtpInit) KelHtpInit;
    decltype(&::KelHtpUninit) KelHtpUninit;
    decltype(&::KelHtpModelCreate) KelHtpModelCreate;
    decltype(&::KelHtpModelExecute) KelHtpModelExecute;
    decltype(&::KelHtpModelDestroy) KelHtpModelDestroy;
};

// Loads the runtime when it is first asked for; it then stays.
const TensorProcessor& tensor_processor();

// There is none in this process until this call has returned: others might not return either.
void give_up_tensor_processor(std::future<int> call);
bool tensor_processor_hangs();

} // namespace nyxe::quietnet
