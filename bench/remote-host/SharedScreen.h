// This screen, shared by a real session with a viewer who sits in the relay.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "remote/runner/host/HostSession.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/line/TestRelay.h"

class SharedScreen {
public:
    // Each unit of video comes on the relay's thread, which reads so many bytes a second, or as many as there
    // are.
    using OnUnit = std::function<void(const std::string& unit)>;
    // What the viewer does, on a thread of his own.
    using Viewer = std::function<void(TestRelay::Connection& ctrl)>;
    explicit SharedScreen(OnUnit onUnit, int bytesPerSecond = 0, Viewer viewer = nullptr)
        : relay_([=](TestRelay::Connection& connection) {
              connection.Accept(R"({"errorCode":0,"selectedFeatures":["input"],"selectedMediaTypes":[1]})");
              if (viewer && connection.hello.body.find(R"("channel":"ctrl")") != std::string::npos)
                  return viewer(connection);
              Receive(connection.GetLine(), onUnit, bytesPerSecond);
          }) {
        rc::ExchangeResult exchange;
        exchange.relayHost = "localhost";
        exchange.relayPort = relay_.GetPort();
        session_ = std::make_unique<rc::HostSession>(
            rc::HostSession::Surroundings{
                .makeChannel = [] { return std::make_unique<rc::TlsRelayChannel>(); },
                .clipboard = clipboard_,
                .publisher = nullptr,
                .counters = counters_,
                .report = [this](const std::string& state, const auto&) { Note(state); },
                .onFileEvent = [](const rcjson::Object&) {},
                .onFinished = [] {},
                .lockScreen = [](auto) {}},
            rc::HostSession::Terms{.session = exchange});
    }

    // Returns when the user knows that it is over.
    void Stop() {
        session_->Stop();
        hasEnded_.wait(false);
    }

private:
    static void Receive(LocalServer::Connection& line, const OnUnit& onUnit, int bytesPerSecond) {
        std::string received;
        while (true) {
            // In small pieces, or what waits in the kernel would hide how slow the line is.
            received += bytesPerSecond > 0 ? line.Read(bytesPerSecond / 100) : line.ReadRecord();
            if (bytesPerSecond > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            std::string_view rest = received;
            while (const std::optional<WireFrame> frame = ParseWireFrame(rest)) {
                constexpr size_t kHeaderSize = 20;
                if (frame->command == rc::RC_MEDIA_FRAME)
                    onUnit(std::string(frame->body.substr(kHeaderSize)));
            }
            received.erase(0, received.size() - rest.size());
        }
    }

    void Note(const std::string& state) {
        if (state == "error") std::abort();
        hasEnded_ = state == "ended";
        hasEnded_.notify_one();
    }

    FakeClipboard clipboard_;
    rc::HostCounters counters_;
    std::atomic<bool> hasEnded_ = false;
    TestRelay relay_;
    std::unique_ptr<rc::HostSession> session_;
};
