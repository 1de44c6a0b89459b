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

    // One of the functions of page.html. They run one after the other. When the page goes, the rest is
    // dropped unanswered.
    virtual void Call(const std::string& function, rcjson::Object input = {},
                      std::function<void(const Answer&)> onAnswer = {}) = 0;

    // What it tells by itself: "connection" and "gathering" with the new state, and "gone" when its process
    // has ended, or it can't read or send pictures any more.
    using EventHandler = std::function<void(const std::string& event, const std::string& state)>;
    virtual void SetEventHandler(EventHandler handler) = 0;
};

}  // namespace rc
