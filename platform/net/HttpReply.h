// The way from a task (platform/Task.h) to a server:
//
//     const HttpAnswer answer = co_await Send(pool, std::move(request));
//
// The request is cancelled when the task is destroyed meanwhile. UI thread; the pool outlives the task.
#pragma once

#include <coroutine>

#include "platform/Awaiters.h"
#include "platform/net/HttpPool.h"

class HttpReply {
public:
    HttpReply(HttpPool& pool, HttpRequest request);
    ~HttpReply() { pool_.Cancel(id_); }

    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> task) { answer_.await_suspend(task); }
    HttpAnswer await_resume() { return answer_.await_resume(); }

private:
    HttpPool& pool_;
    HttpPool::Id id_ = 0;
    Answer<HttpAnswer> answer_;
};

inline HttpReply Send(HttpPool& pool, HttpRequest request) {
    return {pool, std::move(request)};
}
