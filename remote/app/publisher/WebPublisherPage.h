// The publisher's page in the web engine. UI thread.
#pragma once

#include <QUrl>
#include <deque>
#include <memory>

#include "platform/Timer.h"
#include "platform/web/PageHost.h"
#include "remote/app/publisher/PublisherPage.h"

namespace rc {

class WebPublisherPage : public PublisherPage {
public:
    WebPublisherPage(std::unique_ptr<PageHost> host, const QUrl& address);

    void Call(const std::string& function, rcjson::Object input,
              std::function<void(const Answer&)> onAnswer) override;
    void SetEventHandler(EventHandler handler) override { onEvent_ = std::move(handler); }

    // It does nothing any more, and never will.
    bool HasGone() const { return hasGone_; }

private:
    void OnMessage(const QString& json);
    void OnAnswer(const rcjson::Value& message);
    void Go();
    void AwaitAnswer();

    const std::unique_ptr<PageHost> host_;
    EventHandler onEvent_;
    bool isReady_ = false;
    bool hasGone_ = false;

    struct Question {
        std::string json;
        std::function<void(const Answer&)> onAnswer;
    };
    std::deque<Question> questions_;  // without an answer, in the order of the calls
    int64_t lastId_ = 0;
    Timer patience_{[this] { Go(); }};
};

}  // namespace rc
