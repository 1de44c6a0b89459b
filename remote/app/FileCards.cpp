#include "remote/app/FileCards.h"

#include <QTimer>
#include <QVBoxLayout>
#include <chrono>

#include "remote/app/FileCard.h"
#include "remote/app/Texts.h"
#include "remote/app/core/FileTransfers.h"

namespace rc {

FileCards::FileCards(MethodChannel::End& channel) : channel_(channel) {
    auto* rows = new QVBoxLayout(this);
    rows->setContentsMargins({});
    rows->setSpacing(0);
}

void FileCards::OnFileEvent(const rcjson::Value& event) {
    const std::string kind = event.GetString("kind");
    if (kind == "ask") ShowAsk(event);
    if (kind == "askClosed") RemoveCard("ask " + std::to_string(event.GetInt("askId")));
    if (kind == "progress") ShowProgress(event);
    if (kind == "error") ShowError(event.GetString("reason"));
}

void FileCards::Clear() {
    while (!cards_.empty()) RemoveCard(std::string(cards_.begin()->first));
}

void FileCards::ShowAsk(const rcjson::Value& ask) {
    const int64_t askId = ask.GetInt("askId");
    const std::string name = "ask " + std::to_string(askId);
    const Message offer = DescribeOffer(ask);
    FileCard& card = AddCard(name);
    card.SetTexts(offer.title, offer.detail);
    const auto answer = [=, this](bool isAccepted) {
        channel_.Invoke("respondFileAsk", rcjson::Object{{"askId", askId}, {"accept", isAccepted}});
        RemoveCard(name);
    };
    const bool isOut = ask.GetString("direction") == "out";
    card.AddButton(isOut ? "아니요" : "거절", FileCard::Weight::Other, [=] { answer(false); });
    card.AddButton(isOut ? "보내기" : "받기", FileCard::Weight::Main, [=] { answer(true); });
}

void FileCards::ShowProgress(const rcjson::Value& progress) {
    const std::string direction = progress.GetString("direction");
    const std::string outcome = progress.GetString("outcome");
    const int64_t done = progress.GetInt("done");
    const int64_t total = progress.GetInt("total");
    const bool isSend = direction == "send";
    if (!isSend && done == 0 && outcome.empty()) return;  // its offer still waits for an answer

    const std::string token = progress.GetString("token");
    const auto found = cards_.find(direction);
    const bool isNew = found == cards_.end() || found->second->token != token;
    FileCard& card = isNew ? AddCard(direction) : *found->second;
    card.token = token;
    if (!outcome.empty()) {
        constexpr auto kReadingTime = std::chrono::seconds(8);
        const auto [text, isGood] = DescribeOutcome(outcome);
        card.End((isSend ? "보내기: " : "받기: ") + text);
        AddCloseButton(card, direction);
        if (isGood) QTimer::singleShot(kReadingTime, &card, [=, this] { RemoveCard(direction); });
        return;
    }
    if (isNew) {
        card.AddButton("취소", FileCard::Weight::Other, [this] { channel_.Invoke("cancelFileTransfer"); });
    }
    const bool isWaiting = isSend && done == 0;
    card.SetTexts(isWaiting ? "상대방이 받기를 기다리고 있어요"
                  : isSend  ? "파일을 보내고 있어요"
                            : "파일을 받고 있어요",
                  FormatBytes(total));
    card.SetProgress(done, total);
}

void FileCards::ShowError(const std::string& reason) {
    FileCard& card = AddCard("error");
    card.SetTexts(DescribeSendError(reason), "");
    AddCloseButton(card, "error");
}

FileCard& FileCards::AddCard(const std::string& name) {
    RemoveCard(name);
    auto* card = new FileCard(this);
    layout()->addWidget(card);
    card->show();
    return *(cards_[name] = card);
}

void FileCards::RemoveCard(const std::string& name) {
    const auto found = cards_.find(name);
    if (found == cards_.end()) return;
    layout()->removeWidget(found->second);
    found->second->hide();
    found->second->deleteLater();  // one of its buttons may be calling
    cards_.erase(found);
    updateGeometry();  // while this is hidden, its layout doesn't say so
}

void FileCards::AddCloseButton(FileCard& card, const std::string& name) {
    card.AddButton("닫기", FileCard::Weight::Other, [=, this] { RemoveCard(name); });
}

}  // namespace rc
