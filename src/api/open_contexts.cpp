#include "api/open_contexts.h"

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

OpenContexts& OpenContexts::instance() {
    // Never destroyed: a context that is still open when the process ends must not run into what is gone by then.
    static auto& contexts = *new OpenContexts;
    return contexts;
}

void* OpenContexts::add(std::unique_ptr<Session> session) {
    auto context = std::make_shared<Context>(std::move(session));
    const std::lock_guard guard(lock_);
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

} // namespace nyxe
