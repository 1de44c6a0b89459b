// A row for each thing that happens to files: an offer of the other side that waits for an answer, a transfer
// under way, and how it has ended. UI thread.
#pragma once

#include <QWidget>
#include <map>
#include <string>

#include "remote/common/MethodChannel.h"

namespace rc {

class FileCard;

class FileCards : public QWidget {
public:
    // The channel takes the user's answers, and outlives the cards.
    explicit FileCards(MethodChannel::End& channel);

    // What "onFileEvent" brings.
    void OnFileEvent(const rcjson::Value& event);
    void Clear();

private:
    void ShowAsk(const rcjson::Value& ask);
    void ShowProgress(const rcjson::Value& progress);
    void ShowError(const std::string& reason);

    // A new row in place of the former one of that name.
    FileCard& AddCard(const std::string& name);
    void RemoveCard(const std::string& name);
    void AddCloseButton(FileCard& card, const std::string& name);

    MethodChannel::End& channel_;
    std::map<std::string, FileCard*> cards_;  // "ask 1", "send", "receive", "error"
};

}  // namespace rc
