#include "remote/app/core/ShareSourceChannel.h"

#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/core/FileLog.h"

namespace rc {

namespace {

rcjson::Object Describe(const ShareSource& source) {
    return {{"kind", GetName(source.kind)}, {"id", source.id}};
}

}  // namespace

void ShareSourceChannel::List(OnList onList) {
    rcjson::Array knownIcons;
    for (const auto& [key, icon] : icons_) knownIcons.push_back(key);
    const auto onAnswer = [this, onList = std::move(onList)](const MethodAnswer& answer) {
        if (!answer.IsValue()) {
            Log(Logger::Core, LogLevel::Error, "listShareSources 실패", answer.message);
            return onList(answer, {});
        }
        onList(answer, ShareSourceList::Parse(answer.value, icons_));
    };
    channel_.Invoke("listShareSources", rcjson::Object{{"knownIcons", knownIcons}},
                    WhileAlive(anchor_.GetTarget(), onAnswer));
}

void ShareSourceChannel::Select(const ShareSource& chosen, ShareSourceSelection next,
                                MethodChannel::Reply onAnswer) {
    rcjson::Array approved;
    const std::vector<ShareSource> alone = {chosen};
    for (const ShareSource& source : next.approved.empty() ? alone : next.approved) {
        rcjson::Object entry = Describe(source);
        entry["label"] = source.GetChoiceLabel().toStdString();
        approved.push_back(std::move(entry));
    }
    rcjson::Object arguments = Describe(chosen);
    if (!chosen.sourceId.empty()) arguments["sourceId"] = chosen.sourceId;
    arguments["approved"] = std::move(approved);
    arguments["keepAwake"] = next.keepAwake;
    const auto onReply = [this, next = std::move(next),
                          onAnswer = std::move(onAnswer)](const MethodAnswer& answer) {
        if (answer.IsValue()) selection = next;
        onAnswer(answer);
    };
    channel_.Invoke("selectShareSource", std::move(arguments), WhileAlive(anchor_.GetTarget(), onReply));
}

void ShareSourceChannel::KeepCardOffSharedWindow() {
    channel_.Invoke("keepCardOffSharedWindow");
}

}  // namespace rc
