/*
 * Keeps one observer pointer per thread, so a run finds its own thread's observer.
 */
#include "nyxa/run_record.h"

namespace nyxe {

namespace {
thread_local RunObserver* t_observer = nullptr;
}

RunObserver::RunObserver() { t_observer = this; }
RunObserver::~RunObserver() { t_observer = nullptr; }
RunObserver* RunObserver::of_this_thread() { return t_observer; }

} // namespace nyxe
