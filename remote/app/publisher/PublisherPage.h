// The page that nobody sees: it has the peer connection, and sends the picture that it reads from the
// PictureStream. What it is asked to do, it does without thinking; all decisions are taken here. UI thread.
#pragma once

#include <functional>
#include <string>

#include "remote/common/Json.h"

namespace rc {

class PublisherPage {
public:
    virtual ~PublisherPage() = default;

    struct Answer {
        rcjson::Value value{};
        std::string error{};  // the short name of its type; empty when there is none
    };

    // One of the page's functions. Answers come in the order of the calls, and none after the page has gone.
    virtual void Call(const std::string& function, rcjson::Value arguments,
                      std::function<void(const Answer&)> onAnswer) = 0;

    // What it tells by itself: "connection" with the new state, "gathering", and "gone" when its process has
    // ended.
    virtual void SetEventHandler(
        std::function<void(const std::string& event, const std::string& state)> handler) = 0;
};

}  // namespace rc
