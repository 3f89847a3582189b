// The contexts that callers hold handles of. Closing the camera in the middle of a capture is everyday life, so calls
// may come from several threads and in any order.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "api/session.h"

namespace nyxe {

// A session that one call at a time may use.
class Context {
public:
    explicit Context(std::unique_ptr<Session> session) : session_(std::move(session)) {}

    // Calls body(session). While another call is at work, or once the context is closed, it answers at once instead.
    template <class Body> int use(Body&& body) {
        if (!enter()) return KEL_NYXE_ERR_NOT_READY;
        struct Leave {
            ~Leave() { context.leave(); }
            Context& context;
        } const leave{*this};
        return body(*session_);
    }

    // Ends the call at work, waits for it and releases the session. Fails when another thread closes the context
    // already, and within a callback: that call would wait for itself.
    bool close();

    // The same in two steps for a process that ends: whoever still uses the session finds it.
    void stop();
    void wait_until(std::chrono::steady_clock::time_point deadline);

private:
    bool enter();
    void leave();

    std::unique_ptr<Session> session_;
    std::mutex lock_; // guards what follows
    std::condition_variable left_;
    bool busy_ = false;
    bool closing_ = false;
    std::thread::id user_; // the thread of the call at work
};

class OpenContexts {
public:
    // One for each process: a forked one doesn't know the contexts of its parent.
    static OpenContexts& instance();

    // Returns the caller's handle. It is never used again: a late call must not reach the context that came after.
    void* add(std::unique_ptr<Session> session);

    // Null for handles that never were, or that are closed.
    std::shared_ptr<Context> find(void* handle);
    void forget(void* handle);

    // Ends the captures at work, since the process does: what they stand on is about to go. New ones are refused.
    void stop_all();

private:
    explicit OpenContexts(std::uintptr_t last_handle = 0) : last_handle_(last_handle) {}

    std::mutex lock_;
    bool stopped_ = false;
    std::uintptr_t last_handle_;
    std::map<void*, std::shared_ptr<Context>> contexts_; // by handle
};

} // namespace nyxe
