#include "api/open_contexts.h"

#include <new>
#include <vector>

#include <pthread.h>

namespace nyxe {

bool Context::enter() {
    const std::lock_guard guard(lock_);
    if (busy_ || closing_) return false;
    busy_ = true;
    user_ = std::this_thread::get_id();
    return true;
}

void Context::leave() {
    {
        const std::lock_guard guard(lock_);
        busy_ = false;
    }
    left_.notify_all();
}

bool Context::close() {
    {
        std::unique_lock guard(lock_);
        if (closing_ || (busy_ && user_ == std::this_thread::get_id())) return false;
        closing_ = true;
        if (busy_) session_->stop();
        left_.wait(guard, [&] { return !busy_; });
    }
    session_.reset();
    return true;
}

void Context::stop() {
    const std::lock_guard guard(lock_);
    const bool closed = std::exchange(closing_, true);
    if (busy_ && !closed) session_->stop();
}

void Context::wait_until(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock guard(lock_);
    left_.wait_until(guard, deadline, [&] { return !busy_ || user_ == std::this_thread::get_id(); });
}

OpenContexts& OpenContexts::instance() {
    // Never destroyed: a context that is still open when the process ends must not run into what is gone by then.
    static OpenContexts& contexts = []() -> OpenContexts& {
        static OpenContexts& created = *new OpenContexts;
        // A forked process has none of the threads that contexts stand on, and locks that nobody opens.
        pthread_atfork(nullptr, nullptr, [] { new (&created) OpenContexts(created.last_handle_); });
        return created;
    }();
    return contexts;
}

void* OpenContexts::add(std::unique_ptr<Session> session) {
    auto context = std::make_shared<Context>(std::move(session));
    const std::lock_guard guard(lock_);
    if (stopped_) context->stop();
    void* handle = reinterpret_cast<void*>(++last_handle_);
    contexts_[handle] = std::move(context);
    return handle;
}

std::shared_ptr<Context> OpenContexts::find(void* handle) {
    const std::lock_guard guard(lock_);
    const auto found = contexts_.find(handle);
    return found != contexts_.end() ? found->second : nullptr;
}

void OpenContexts::forget(void* handle) {
    const std::lock_guard guard(lock_);
    contexts_.erase(handle);
}

void OpenContexts::stop_all() {
    constexpr std::chrono::seconds kPatience{10}; // for a driver that hangs, say; stages take less even on a busy phone
    std::vector<std::shared_ptr<Context>> open;
    {
        const std::lock_guard guard(lock_);
        stopped_ = true;
        for (const auto& [handle, context] : contexts_) open.push_back(context);
    }
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    for (const auto& context : open) context->stop();
    for (const auto& context : open) context->wait_until(deadline);
}

} // namespace nyxe
