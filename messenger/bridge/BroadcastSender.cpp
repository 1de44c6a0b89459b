#include "messenger/bridge/BroadcastSender.h"

#include <QStringList>
#include <map>

namespace {

struct AllowedSenders {
    QString refusalOfMain;  // empty: the main window may
    bool panels = false;
    QStringList pages = {};  // of other popups
};

const std::map<QString, AllowedSenders> kRelayedEvents = {
    {"memberPickerResult", {.refusalOfMain = "sender-not-allowed", .pages = {"memberPicker.html"}}},
    {"attachmentUploadRequested",
     {.refusalOfMain = "sender-is-main", .panels = true, .pages = {"issue.html", "project.html"}}},
    {"helpdeskOrgAccessChanged", {.refusalOfMain = "", .panels = true}},
};

}  // namespace

QString ClassifyBroadcastSender(const QString& event, const BroadcastSender& sender) {
    if (event.isEmpty()) return "no-event";
    const auto relayed = kRelayedEvents.find(event);
    if (relayed == kRelayedEvents.end()) return "event-not-allowed";

    const AllowedSenders& allowed = relayed->second;
    const bool isAllowedPopup = (allowed.panels && sender.isPanel) || allowed.pages.contains(sender.page);
    switch (sender.kind) {
        case BroadcastSender::Kind::Main:
            return allowed.refusalOfMain;
        case BroadcastSender::Kind::Popup:
            return isAllowedPopup ? "" : "sender-not-allowed";
        case BroadcastSender::Kind::Unknown:
            break;
    }
    return "sender-unknown";
}

QString DescribeRequestSender(const BroadcastSender& sender) {
    switch (sender.kind) {
        case BroadcastSender::Kind::Main:
            return "main";
        case BroadcastSender::Kind::Popup:
            return sender.isPanel ? "panel" : SanitizeForLog(sender.page);
        case BroadcastSender::Kind::Unknown:
            break;
    }
    return "unknown";
}

QString SanitizeForLog(const QString& text) {
    QString shown = text.left(64);
    for (QChar& letter : shown) {
        if (letter < QChar(' ') || letter == QChar(0x7F)) letter = '?';
    }
    return text.size() > shown.size() ? shown + "..." : shown;
}
