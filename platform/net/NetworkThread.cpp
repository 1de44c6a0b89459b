#include "platform/net/NetworkThread.h"

#include <QDebug>
#include <asio/co_spawn.hpp>
#include <asio/post.hpp>
#include <exception>

NetworkThread::NetworkThread() : thread_([this] { Run(); }) {}

NetworkThread::~NetworkThread() {
    context_.stop();
    thread_.join();
}

void NetworkThread::Start(asio::awaitable<void> coroutine) {
    asio::co_spawn(context_, std::move(coroutine), [](std::exception_ptr error) {
        if (error) std::rethrow_exception(error);
    });
}

void NetworkThread::Post(std::function<void()> call) {
    asio::post(context_, std::move(call));
}

void NetworkThread::Run() {
    while (!context_.stopped()) {
        try {
            context_.run();
        } catch (const std::exception& error) {
            qWarning("A call on the network thread threw: %s", error.what());
        } catch (...) {
            qWarning("A call on the network thread threw");
        }
    }
}
