#include "messenger/files/LocalCopies.h"

#include <QFileInfo>
#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/common/Text.h"
#include "messenger/store/AttachmentDB.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

bool IsOfChat(const FilePlace& place) {
    return !place.channelCode.empty() && !place.chatCode.empty();
}
bool IsOfNote(const FilePlace& place) {
    return !place.messageCode.empty() && !place.fileId.empty();
}

SavedCopy MakeCopy(const std::string& path, int64_t expectedSize) {
    return {.path = Utf8StringToCString(path), .expectedSize = expectedSize};
}

void LookAtDisk(const UiAnchor::Target& receiver, SavedCopy copy, const QString& path,
                const std::function<void(const SavedCopy&)>& onFound) {
    if (!path.isEmpty()) copy.path = path;
    if (copy.path.isEmpty()) return onFound(copy);
    const auto look = [copy]() mutable {
        const QFileInfo file(copy.path);
        copy.isFolder = file.isDir();
        if (file.isFile()) copy.size = file.size();
        return copy;
    };
    RunDetachedWithReply(receiver, look, onFound);
}

}  // namespace

FilePlace GetFilePlace(const Json::Value& request) {
    return {.channelCode = JsonGetString(request, "channelCode"),
            .chatCode = JsonGetString(request, "chatCode"),
            .messageCode = JsonGetString(request, "messageCode"),
            .fileId = JsonGetString(request, "fileId")};
}

void FindRecordedCopy(UiAnchor::Target receiver, const FilePlace& place,
                      std::function<void(const SavedCopy&)> onFound) {
    if (IsOfChat(place)) {
        AskStore<CChatDB>(
            receiver,
            [place](CChatDB& store) {
                const Json::Value details = store.GetChatAdditional(place.channelCode, place.chatCode);
                return MakeCopy(store.GetChatLocalPath(place.channelCode, place.chatCode),
                                JsonGetInt64(details, "fileSize"));
            },
            onFound);
    } else if (IsOfNote(place)) {
        AskStore<CMessageDB>(
            receiver,
            [place](CMessageDB& store) {
                return MakeCopy(store.GetAttachLocalPath(place.messageCode, place.fileId),
                                store.GetAttachFileLength(place.messageCode, place.fileId));
            },
            onFound);
    } else if (!place.fileId.empty()) {
        AskStore<CAttachmentDB>(
            receiver,
            [place](CAttachmentDB& store) {
                return MakeCopy(store.GetPath(place.fileId), store.GetFileSize(place.fileId));
            },
            onFound);
    } else {
        onFound({});
    }
}

void FindSavedCopy(UiAnchor::Target receiver, const FilePlace& place,
                   std::function<void(const SavedCopy&)> onFound, const QString& path) {
    FindRecordedCopy(receiver, place,
                     [=](const SavedCopy& recorded) { LookAtDisk(receiver, recorded, path, onFound); });
}

void RecordSavedLocalPath(const FilePlace& place, const QString& path) {
    const std::string text = CStringToUtf8String(path);
    if (IsOfChat(place)) {
        PostStoreJob<CChatDB>(
            [=](CChatDB& store) { store.SetChatLocalPath(place.channelCode, place.chatCode, text); });
    } else if (IsOfNote(place)) {
        PostStoreJob<CMessageDB>(
            [=](CMessageDB& store) { store.SetAttachLocalPath(place.messageCode, place.fileId, text); });
    } else if (!place.fileId.empty()) {
        PostStoreJob<CAttachmentDB>([=](CAttachmentDB& store) {
            store.PutPath(place.fileId, text, std::max<int64_t>(0, QFileInfo(path).size()), ServerNowMs());
        });
    }
}
