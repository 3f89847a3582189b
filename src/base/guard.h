// Turns what may be thrown into result codes, where an exception must not pass: at the exported functions, at the doors
// of modules, and on threads of our own. The log says what was thrown.
#pragma once

#include <exception>
#include <new>
#include <utility>

#include <opencv2/core.hpp>

#include "base/log.h"
#include "base/result.h"

namespace nyxe {

// The result of body(), or the code for what it threw.
template <class Body> int guarded(Body&& body) noexcept {
    try {
        return std::forward<Body>(body)();
    } catch (const std::bad_alloc&) {
        QV_REPORT_ERROR("Out of memory", "an allocation failed");
        return KEL_NYXE_ERR_NO_MEMORY;
    } catch (const cv::Exception& error) {
        const bool no_memory = error.code == cv::Error::StsNoMem;
        QV_REPORT_ERROR(no_memory ? "Out of memory" : "Internal error", "%s", error.what());
        if (no_memory) return KEL_NYXE_ERR_NO_MEMORY;
    } catch (const std::exception& error) {
        QV_REPORT_ERROR("Internal error", "%s", error.what());
    } catch (...) {
        QV_REPORT_ERROR("Internal error", "an exception of unknown type");
    }
    return kInternalError;
}

// Memory that ran out is often there again a moment later. For work that can begin anew: one more try then.
template <class Body> int guarded_twice(Body&& body) noexcept {
    const int result = guarded(body);
    return result == KEL_NYXE_ERR_NO_MEMORY ? guarded(body) : result;
}

} // namespace nyxe
