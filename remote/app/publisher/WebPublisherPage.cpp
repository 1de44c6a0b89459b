#include "remote/app/publisher/WebPublisherPage.h"

#include <utility>

using namespace std::chrono_literals;

namespace rc {

WebPublisherPage::WebPublisherPage(std::unique_ptr<PageHost> host, const QUrl& address)
    : host_(std::move(host)) {
    host_->SetMessageHandler([this](const QString& json) { OnMessage(json); });
    host_->SetProcessFailedHandler([this](const ProcessFailure&) { Go(); });
    host_->Load(address);
    host_->ShowNetworkAddresses();
}

void WebPublisherPage::Call(const std::string& function, rcjson::Object input,
                            std::function<void(const Answer&)> onAnswer) {
    if (hasGone_) return;
    const rcjson::Object call = {{"id", ++lastId_}, {"name", function}, {"input", std::move(input)}};
    questions_.push_back({rcjson::Serialize(call), std::move(onAnswer)});
    if (isReady_) host_->PostJson(QString::fromStdString(questions_.back().json));
    if (questions_.size() == 1) AwaitAnswer();
}

void WebPublisherPage::AwaitAnswer() {
    constexpr auto kPatience = 15s;
    questions_.empty() ? patience_.Stop() : patience_.StartOnce(kPatience);
}

void WebPublisherPage::OnMessage(const QString& json) {
    rcjson::Value message;
    if (hasGone_ || !rcjson::Parse(json.toStdString(), message)) return;
    const std::string event = message.GetString("event");
    if (event.empty()) return OnAnswer(message);
    if (event == "ready") {
        isReady_ = true;
        for (const Question& question : questions_) host_->PostJson(QString::fromStdString(question.json));
    } else if (event == "gone") {
        Go();
    } else if (onEvent_) {
        onEvent_(event, message.GetString("state"));
    }
}

void WebPublisherPage::OnAnswer(const rcjson::Value& message) {
    if (questions_.empty()) return;
    const Question question = std::move(questions_.front());
    questions_.pop_front();
    AwaitAnswer();
    const rcjson::Value* value = message.Find("value");
    if (question.onAnswer) question.onAnswer({value ? *value : rcjson::Value(), message.GetString("error")});
}

void WebPublisherPage::Go() {
    if (std::exchange(hasGone_, true)) return;
    patience_.Stop();
    questions_.clear();
    if (onEvent_) onEvent_("gone", {});
}

}  // namespace rc
