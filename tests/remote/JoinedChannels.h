// Two relay channels joined in memory, for tests of whoever uses one: what one end sends arrives at the
// other, on its thread. Once both have been started, nothing gets lost on the way.
//
//     JoinedChannels line;
//     const auto host = line.Make(JoinedChannels::Host), viewer = line.Make(JoinedChannels::Viewer);
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "platform/Clock.h"
#include "platform/net/NetworkThread.h"
#include "remote/runner/line/RelayChannel.h"

class JoinedChannels {
public:
    enum End { Host, Viewer };

    // Made as often as the code under test likes. What was started last has the end's place.
    std::unique_ptr<rc::RelayChannel> Make(End end) { return std::make_unique<Channel>(relay_, end); }
    rc::RelayChannelFactory GetFactory(End end) {
        return [relay = relay_, end] { return std::make_unique<Channel>(relay, end); };
    }

    // Both ends lose the connection until Restore(). What they send meanwhile arrives afterwards.
    void Drop() { relay_->SetUp(false); }
    void Restore() { relay_->SetUp(true); }

    bool IsThere(End end) const {
        const std::lock_guard lock(relay_->mutex);
        return relay_->places[end] != nullptr;
    }

    // Both ends lose the connection and are refused when they come back. With code 2, the session is over.
    void Refuse(int code) { relay_->Refuse(code); }

private:
    class Channel;

    struct Relay {
        void SetUp(bool up) {
            const std::lock_guard lock(mutex);
            if (std::exchange(isUp, up) == up) return;
            for (Channel* channel : places)
                if (channel) channel->TellConnection(up);
            if (up)
                for (Channel* channel : places)
                    if (channel) channel->SendWaiting();
        }

        void Refuse(int code) {
            SetUp(false);
            const std::lock_guard lock(mutex);
            refusal = code;
            for (Channel* channel : places)
                if (channel) channel->TellRefusal(code);
        }

        std::mutex mutex;  // held also while an end enters or leaves its place
        std::array<Channel*, 2> places{};
        bool isUp = true;
        std::optional<int> refusal;
    };

    class Channel : public rc::RelayChannel {
    public:
        Channel(std::shared_ptr<Relay> relay, End end) : relay_(std::move(relay)), end_(end) {}
        ~Channel() override { Stop(); }

        void SetCallbacks(Callbacks callbacks) override { callbacks_ = std::move(callbacks); }

        bool Start(rc::RelayChannelConfig config) override {
            const std::lock_guard lock(relay_->mutex);
            if (thread_) return false;
            name_ = config.channel;
            nextId_ = 1;
            hasEnded_ = isSessionOver_ = false;
            waiting_.clear();
            thread_ = std::make_unique<NetworkThread>();
            relay_->places[end_] = this;
            if (config.tokenDeadlineMs != 0 && TickMs() >= config.tokenDeadlineMs) {
                TellRefusal(3);
            } else if (relay_->refusal) {
                TellRefusal(*relay_->refusal);
            } else if (relay_->isUp) {
                TellConnection(true);
            }
            return true;
        }

        void Stop() override {
            std::unique_ptr<NetworkThread> thread;
            {
                const std::lock_guard lock(relay_->mutex);
                if (relay_->places[end_] == this) relay_->places[end_] = nullptr;
                thread = std::move(thread_);
            }
            isConnected_ = false;
        }

        void RequestStop() override { hasEnded_ = true; }

        void FlushAndClose(std::function<void()> onClosed) override {
            RequestStop();  // what was sent has arrived already
            Post(std::move(onClosed));
        }

        void Post(std::function<void()> call) override {
            const std::lock_guard lock(relay_->mutex);
            if (thread_) thread_->Post(std::move(call));
        }

        bool IsConnected() const override { return isConnected_ && !hasEnded_; }
        uint32_t NextRequestId() override { return nextId_++; }

        void SendFrame(uint16_t command, uint32_t id, std::string body) override {
            const std::lock_guard lock(relay_->mutex);
            if (!thread_ || hasEnded_) return;
            waiting_.push_back({command, id, std::move(body)});
            if (relay_->isUp) SendWaiting();
        }

        bool SendMedia(uint32_t id, std::string bytes, bool) override {
            if (!IsConnected()) return false;
            SendFrame(rc::RC_MEDIA_FRAME, id, std::move(bytes));
            return true;
        }

        size_t GetWaitingBytes() const override { return 0; }
        void SetResumeToken(const std::string&, int64_t) override {}
        bool IsSessionOver() const override { return isSessionOver_; }
        bool WasLost() const override { return false; }

    private:
        friend struct Relay;

        // ---- While the relay is locked

        void TellConnection(bool up) {
            Tell([this, up] {
                isConnected_ = up;
                if (up && callbacks_.onHelloAccepted)
                    callbacks_.onHelloAccepted(rcjson::Object{{"errorCode", 0}, {"v", 1}});
                if (callbacks_.onStatus)
                    callbacks_.onStatus(up, false, up ? name_ : "연결 끊김 — 재접속 시도");
            });
        }

        void TellRefusal(int code) {
            Tell([this, code] {
                isSessionOver_ = code == 2;
                if (callbacks_.onStatus)
                    callbacks_.onStatus(false, true, "relay HELLO 거부(" + std::to_string(code) + ")");
                hasEnded_ = true;
            });
        }

        void SendWaiting() {
            Channel* const other = relay_->places[end_ == Host ? Viewer : Host];
            for (rc::Frame& frame : std::exchange(waiting_, {})) {
                if (!other) continue;  // a relay keeps nothing for whoever isn't there
                other->Tell([other, frame = std::move(frame)] {
                    if (other->callbacks_.onFrame) other->callbacks_.onFrame(frame);
                });
            }
        }

        void Tell(std::function<void()> news) {
            thread_->Post([this, news = std::move(news)] {
                if (!hasEnded_) news();
            });
        }

        const std::shared_ptr<Relay> relay_;
        const End end_;
        Callbacks callbacks_;
        std::string name_;
        std::unique_ptr<NetworkThread> thread_;
        std::vector<rc::Frame> waiting_;
        std::atomic<uint32_t> nextId_ = 1;
        std::atomic<bool> isConnected_ = false;
        std::atomic<bool> hasEnded_ = false;
        std::atomic<bool> isSessionOver_ = false;
    };

    const std::shared_ptr<Relay> relay_ = std::make_shared<Relay>();
};
