// The phone maker's runtime for networks on the tensor processor. Not every phone has one.
#pragma once

#include <functional>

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

// Makes a call to the runtime, which may never return: after it stood still for a few seconds it is given up with
// kUnavailable. Until it has returned there is no tensor processor in this process, since others might not return
// either. `call` owns what it uses, and lets go of it before anybody learns that it is back.
int call_in_time(std::function<int()> call);
bool tensor_processor_hangs();

} // namespace nyxe::quietnet
