#include "messenger/store/PrevDataFile.h"

#include <QFileInfo>
#include <algorithm>
#include <string_view>

#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MembershipWindow.h"
#include "messenger/store/StoreJson.h"

namespace {

constexpr int kRecordsToACommit = 500;

// The kinds that are imported, with the number of fields behind the kind.
constexpr std::string_view kChannel = "channels";
constexpr std::string_view kChat = "chat";
constexpr std::string_view kNote = "message";

size_t CountFields(std::string_view kind) {
    if (kind == kChannel) return 9;
    if (kind == kChat) return 8;
    return kind == kNote ? 10 : 0;
}

// The last field holds the rest, line break included.
std::vector<std::string> SplitRecord(std::string_view line) {
    std::vector<std::string> fields;
    const size_t count = 1 + CountFields(line.substr(0, line.find('\t')));
    while (fields.size() + 1 < count && line.find('\t') != std::string_view::npos) {
        fields.emplace_back(line.substr(0, line.find('\t')));
        line.remove_prefix(fields.back().size() + 1);
    }
    fields.emplace_back(line);
    return fields;
}

void ImportChat(CChatDB& store, const std::vector<std::string>& f) {
    store.ImportChatRow({.chatCode = f[1],
                         .channelCode = f[2],
                         .sendUserId = f[3],
                         .contents = f[8],
                         .sendDate = f[4],
                         .chatType = f[6],
                         .state = f[5],
                         .additional = f[7]});
}

void ImportRoom(CChatDB& store, const std::string& userId, const std::vector<std::string>& f) {
    if (store.ChannelExists(f[3])) return;  // its members are newer, too
    for (const QString& member : SplitByChar(QString::fromStdString(f[2]), ',')) {
        store.AddMemberIfAbsent(f[3], member.toStdString(), 0);
    }
    store.ImportChannelRow({.channelCode = f[3],
                            .channelName = f[4],
                            .masterChannelName = f[5],
                            .channelType = f[8],
                            .lastChatDate = f[7],
                            .lastChatContents = f[9],
                            .unreadCount = f[6],
                            .state = f[1]});
    // Else all its chats would count as new. The server may not know the room, and takes no read mark then.
    if (LeadingNumber(f[6]) == 0) store.UpsertChannelOffset(f[3], userId, LeadingNumber(f[7]));
}

void ImportRecords(CChatDB& store, const std::string& userId,
                   const std::vector<std::vector<std::string>>& records) {
    MembershipWindowCache windows(store, userId);
    for (const std::vector<std::string>& record : records) {
        if (record[0] != kChat) {
            ImportRoom(store, userId, record);
        } else if (windows.Admits(record[2], LeadingNumber(record[4]))) {
            ImportChat(store, record);  // not what the user's leaving has deleted
        }
    }
}

void ImportRecords(CMessageDB& store, const std::string&,
                   const std::vector<std::vector<std::string>>& records) {
    for (const std::vector<std::string>& f : records) {
        store.ImportPrevDataMessage({.receivers = f[1],
                                     .messageCode = f[2],
                                     .sendUserId = f[3],
                                     .title = f[5],
                                     .sendDate = f[6],
                                     .scheduleDate = f[7],
                                     .messageType = f[8],
                                     .state = f[9],
                                     .contents = f[10]});
    }
}

}  // namespace

PrevDataFile::PrevDataFile(const QString& path)
    : file_(path), userId_(QFileInfo(path).fileName().remove(".sql")) {}

bool PrevDataFile::ImportNext() {
    if (!file_.isOpen() && !file_.open(QIODevice::ReadOnly)) return false;
    std::vector<Fields> chats;
    std::vector<Fields> notes;
    for (int count = 0; count < kRecordsToACommit; ++count) {
        Fields record = ReadRecord();
        if (record.empty()) break;
        const size_t fields = CountFields(record[0]);
        if (fields == 0) continue;
        if (record.size() <= fields) {
            ++skipped_;
            continue;
        }
        (record[0] == kNote ? notes : chats).push_back(std::move(record));
    }
    const bool isStored = StoreRecords(chats_, chats) && StoreRecords(notes_, notes);
    if (isStored && file_.isOpen()) return true;
    DebugLog(QString("[PrevData] 가져오기 %1 — 필드가 모자란 줄 %2개 제외")
                 .arg(isStored ? "완료" : "중단(저장 실패)")
                 .arg(skipped_));
    return false;
}

// Empty at the end: the file is closed then.
PrevDataFile::Fields PrevDataFile::ReadRecord() {
    const QByteArray line = file_.readLine();
    if (line.endsWith('\n') && !line.contains('\0')) {
        return SplitRecord(Utf8StringToCString(line.toStdString()).toStdString());
    }
    file_.close();
    return {};
}

template <typename Store>
bool PrevDataFile::StoreRecords(std::unique_ptr<Store>& own, const std::vector<Fields>& records) {
    if (records.empty()) return true;
    DBMgr& stores = DBMgr::GetInstance();
    const StoreLocation location =
        DBMgr::LocateStore(Store::kKind, DBMgr::GetAccountFolderOf(userId_), userId_);
    Store* store = nullptr;
    if (QFileInfo(location.file).path() == stores.GetAccountFolder()) {
        own.reset();
        store = stores.Get<Store>();
    } else {
        if (!own) own = std::make_unique<Store>(location);
        store = own.get();
    }
    return store && store->RunInTransaction([&] {
        ImportRecords(*store, userId_.toStdString(), records);
        return true;
    });
}
