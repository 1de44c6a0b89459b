#include "messenger/chat/ChatExport.h"

#include <json/value.h>

#include <QDateTime>
#include <QSaveFile>
#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "messenger/chat/ChatSummary.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/OrgDB.h"

namespace {

constexpr int kPageSize = 500;
constexpr int kMaxPages = 4000;
constexpr const char* kWeekdays[] = {"월", "화", "수", "목", "금", "토", "일"};  // from Monday on

// The people's names, each looked up once. Who is unknown is called by the id.
class ExportNameCache {
public:
    std::string NameOf(const std::string& userId) {
        if (userId.empty()) return {};
        const auto [entry, isNew] = names_.try_emplace(userId);
        if (isNew && people_) entry->second = people_->GetUserInfo(userId);
        if (entry->second.empty()) entry->second = userId;
        return entry->second;
    }

private:
    OrgDB* const people_ = DBMgr::GetInstance().Get<OrgDB>();
    std::map<std::string, std::string> names_;
};

bool CompareBySendDate(const Json::Value& left, const Json::Value& right) {
    return JsonGetInt64(left, "sendDate") < JsonGetInt64(right, "sendDate");
}

std::string FindSmallestCode(const Json::Value& chats) {
    std::string smallest = JsonGetString(chats[0], "chatCode");
    for (const Json::Value& chat : chats) smallest = std::min(smallest, JsonGetString(chat, "chatCode"));
    return smallest;
}

// Oldest first. Nothing when they can't all be read.
std::optional<std::vector<Json::Value>> CollectChats(CChatDB& store, const ChatExport& wanted) {
    std::vector<Json::Value> chats;
    std::string before;
    for (int page = 0; page < kMaxPages; ++page) {
        auto read = store.GetChatsJson(wanted.channelCode, kPageSize, wanted.userId, before);
        if (!read) return {};
        if (read->empty()) break;
        const std::string smallest = FindSmallestCode(*read);
        const bool isLast = read->size() < kPageSize || (!before.empty() && smallest >= before);
        for (Json::Value& chat : *read) {
            if (!IsBurnChat(ChatTypeFromJson(chat))) chats.push_back(std::move(chat));
        }
        if (isLast) break;
        before = smallest;
    }
    std::ranges::stable_sort(chats, CompareBySendDate);
    return chats;
}

// In the time zone of this machine; invalid for a time that isn't known.
QDateTime ToLocalSystemTime(int64_t milliseconds) {
    return milliseconds > 0 ? QDateTime::fromMSecsSinceEpoch(milliseconds) : QDateTime();
}

class ExportText {
public:
    explicit ExportText(const std::vector<Json::Value>& chats) : chats_(chats) {
        text_.reserve(chats.size() * 64 + 256);
        for (const Json::Value& chat : chats) {
            senders_[JsonGetString(chat, "chatCode")] = JsonGetString(chat, "sendUserId");
        }
    }

    std::string Write(const std::string& title) {
        text_ = "\xEF\xBB\xBF대화 내용" + (title.empty() ? "" : " — " + title) + "\r\n";
        text_ += "내보낸 시각: " + QDateTime::currentDateTime().toString("yyyy-MM-dd hh:mm").toStdString() +
                 "\r\n메시지 " + std::to_string(chats_.size()) + "건\r\n\r\n";
        for (const Json::Value& chat : chats_) AddChat(chat);
        return std::move(text_);
    }

private:
    void AddChat(const Json::Value& chat) {
        const QDateTime time = ToLocalSystemTime(JsonGetInt64(chat, "sendDate"));
        if (time.isValid() && time.date() != day_) AddDay(time.date());
        const ChatSummary summary = SummarizeChat(chat);
        text_ += time.isValid() ? time.toString("[hh:mm] ").toStdString() : "[--:--] ";
        text_ += names_.NameOf(JsonGetString(chat, "sendUserId")) + ": " + summary.summary + "\r\n";
        if (!summary.quoteSummary.empty()) AddQuote(summary);
    }

    void AddDay(const QDate& day) {
        day_ = day;
        const QString line = "═══════════ %1년 %2월 %3일 (%4) ═══════════\r\n\r\n";
        text_ += line.arg(day.year())
                     .arg(day.month())
                     .arg(day.day())
                     .arg(kWeekdays[day.dayOfWeek() - 1])
                     .toStdString();
    }

    void AddQuote(const ChatSummary& summary) {
        std::string author = summary.quoteUser;
        if (const auto sender = senders_.find(summary.quoteId); author.empty() && sender != senders_.end()) {
            author = sender->second;
        }
        const std::string name = names_.NameOf(author);
        text_ +=
            "        원본" + (name.empty() ? "" : "(" + name + ")") + ": " + summary.quoteSummary + "\r\n";
    }

    const std::vector<Json::Value>& chats_;
    std::map<std::string, std::string> senders_;  // by chat code
    ExportNameCache names_;
    QDate day_;
    std::string text_;
};

}  // namespace

QString WriteChatExport(const ChatExport& wanted) {
    CChatDB* store = DBMgr::GetInstance().Get<CChatDB>();
    const auto chats = store ? CollectChats(*store, wanted) : std::nullopt;
    if (!chats) return "ChatDB unavailable";
    const std::string text = ExportText(*chats).Write(wanted.title);
    QSaveFile file(wanted.path);
    if (!file.open(QIODevice::WriteOnly)) return "file open failed";
    const qint64 size = text.size();
    // commit() alone doesn't notice that the disk is full.
    return file.write(text.data(), size) == size && file.flush() && file.commit() ? "" : "file write failed";
}
