// One thread for sockets. Coroutines that are started on it run there one at a time, so what they share needs
// no lock.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/io_context.hpp>
#include <functional>
#include <thread>

class NetworkThread {
public:
    NetworkThread();

    // Waits for the step that runs now, never for the network: coroutines that still wait are destroyed where
    // they stand. Not to be called on the network thread itself.
    ~NetworkThread();
    NetworkThread(const NetworkThread&) = delete;
    NetworkThread& operator=(const NetworkThread&) = delete;

    // Any thread. An exception that leaves the coroutine or the call is logged and ends there.
    void Start(asio::awaitable<void> coroutine);
    void Post(std::function<void()> call);

    // What streams and timers of this thread are made with.
    asio::io_context::executor_type GetExecutor() { return context_.get_executor(); }

private:
    void Run();

    asio::io_context context_{1};
    asio::executor_work_guard<asio::io_context::executor_type> work_{context_.get_executor()};
    std::thread thread_;
};
