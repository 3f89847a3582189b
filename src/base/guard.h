// Turns what may be thrown into result codes, where an exception must not pass: at the exported functions, and on
// threads of our own.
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
        return KEL_NYXE_ERR_NO_MEMORY;
    } catch (const cv::Exception& error) {
        if (error.code == cv::Error::StsNoMem) return KEL_NYXE_ERR_NO_MEMORY;
        QV_REPORT_ERROR("Internal error", "%s", error.what());
    } catch (const std::exception& error) {
        QV_REPORT_ERROR("Internal error", "%s", error.what());
    } catch (...) {
        QV_REPORT_ERROR("Internal error", "an exception of unknown type");
    }
    return kInternalError;
}

} // namespace nyxe
