// The other end of a host's session, in a test: the relay says what it has selected, the viewer sees pictures
// and sends commands.
#pragma once

#include <gtest/gtest.h>

#include <QImage>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "remote/runner/host/ControlCommands.h"
#include "tests/WaitUntil.h"
#include "tests/remote/JoinedChannels.h"
#include "tests/remote/runner/desktop/VideoDecoder.h"

class TestViewer {
public:
    TestViewer() {
        ctrl_->SetCallbacks({.onFrame = [this](const rc::Frame& frame) { Keep(frame); }});
        media_->SetCallbacks({.onFrame = [this](const rc::Frame& frame) { Keep(frame); }});
        file_->SetCallbacks({.onFrame = [this](const rc::Frame& frame) { Keep(frame); }});
        ctrl_->Start({.channel = "ctrl"});
        file_->Start({.channel = "file"});
        media_->Start({.channel = "media"});
    }

    // For the host, which asks for its channels one after the other: ctrl, media, file.
    rc::RelayChannelFactory GetFactory() {
        return [this] { return lines_[next_++ % lines_.size()].Make(JoinedChannels::Host); };
    }

    JoinedChannels& GetLine() { return lines_[0]; }
    JoinedChannels& GetMediaLine() { return lines_[1]; }

    void Join(std::vector<std::string> features = {"input", "specialInput", "shareScope", "clipboard"}) {
        ASSERT_TRUE(WaitUntil([this] { return !GetMessages(rc::RC_SESSION_POLICY).empty(); })) << "no host";
        rcjson::Array selected(features.begin(), features.end());
        Send(rc::RC_SESSION_EVENT, rcjson::Object{{"event", "participantJoined"},
                                                  {"selectedFeatures", selected},
                                                  {"selectedMediaTypes", rcjson::Array{1}}});
    }

    // As the relay tells it of this viewer: "lastViewerLeft".
    void Tell(const char* event) { Send(rc::RC_SESSION_EVENT, rcjson::Object{{"event", event}}); }

    void Send(uint16_t command, const rcjson::Value& body, uint32_t id = 7) {
        ctrl_->SendJson(command, id, body);
    }

    void SendOfFiles(uint16_t command, const rcjson::Value& body) { file_->SendJson(command, 7, body); }

    void SendBytes(uint16_t command, const std::string& body) { ctrl_->SendFrame(command, 7, body); }

    // The bodies of the host's messages of this kind; or of those only that answer one request.
    std::vector<rcjson::Value> GetMessages(uint16_t command, std::optional<uint32_t> id = {}) const {
        const std::lock_guard guard(lock_);
        std::vector<rcjson::Value> messages;
        for (const rc::Frame& frame : frames_) {
            rcjson::Value body;
            const bool isWanted = frame.command == command && frame.id == id.value_or(frame.id);
            if (isWanted && rcjson::Parse(frame.body, body)) messages.push_back(body);
        }
        return messages;
    }

    size_t CountPictures() const {
        const std::lock_guard guard(lock_);
        return pictures_;
    }

    // The newest picture; null before there is one.
    QImage GetPicture() const {
        const std::lock_guard guard(lock_);
        return picture_;
    }

private:
    void Keep(const rc::Frame& frame) {
        constexpr size_t kHeaderSize = 20;
        const std::lock_guard guard(lock_);
        if (frame.command != rc::RC_MEDIA_FRAME) return frames_.push_back(frame);
        ++pictures_;
        const QImage decoded = decoder_.Decode(frame.body.substr(kHeaderSize));
        if (!decoded.isNull()) picture_ = decoded;
    }

    std::array<JoinedChannels, 3> lines_;
    size_t next_ = 0;

    mutable std::mutex lock_;
    std::vector<rc::Frame> frames_;
    size_t pictures_ = 0;
    QImage picture_;
    VideoDecoder decoder_;

    const std::unique_ptr<rc::RelayChannel> ctrl_ = lines_[0].Make(JoinedChannels::Viewer);
    const std::unique_ptr<rc::RelayChannel> media_ = lines_[1].Make(JoinedChannels::Viewer);
    const std::unique_ptr<rc::RelayChannel> file_ = lines_[2].Make(JoinedChannels::Viewer);
};
