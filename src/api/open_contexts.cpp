#include "api/open_contexts.h"

#include <algorithm>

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

std::shared_ptr<Context> OpenContexts::add(std::unique_ptr<Session> session) {
    auto context = std::make_shared<Context>(std::move(session));
    const std::lock_guard guard(lock_);
    contexts_.push_back(context);
    return context;
}

std::shared_ptr<Context> OpenContexts::find(void* handle) {
    const std::lock_guard guard(lock_);
    const auto found = std::ranges::find(contexts_, handle, [](const auto& context) { return context.get(); });
    return found != contexts_.end() ? *found : nullptr;
}

void OpenContexts::forget(void* handle) {
    const std::lock_guard guard(lock_);
    std::erase_if(contexts_, [=](const auto& context) { return context.get() == handle; });
}

} // namespace nyxe
