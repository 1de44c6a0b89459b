#include "messenger/store/MessageDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

namespace {

// Servers and pages name the same thing differently. The first of the two that isn't empty.
std::string FirstText(const Json::Value& attachment, const char* member, const char* otherwise) {
    const std::string text = JsonGetString(attachment, member);
    return text.empty() ? JsonGetString(attachment, otherwise) : text;
}

int64_t FirstNumber(const Json::Value& attachment, const char* member, const char* otherwise) {
    return JsonNumberMember(attachment, JsonHasNonNull(attachment, member) ? member : otherwise);
}

}  // namespace

bool CMessageDB::UpsertAttachJson(std::string_view messageCode, const Json::Value& attachments,
                                  LocalPaths paths) {
    if (messageCode.empty()) return false;
    if (attachments.isString()) {
        const std::string text = attachments.asString();
        if (text.empty()) return true;
        const Json::Value parsed = ParseJsonUtf8(text);
        return parsed.isArray() && UpsertAttachJson(messageCode, parsed, paths);
    }
    if (!attachments.isArray()) return true;

    SqlStatement upsert = Prepare(R"(
        INSERT INTO attachs (messageCode, fileId, url, fileName, fileLength, lastModifiedDate, originalFileName,
                             localPath)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (messageCode, fileId) DO UPDATE SET
            url = excluded.url, fileName = excluded.fileName, fileLength = excluded.fileLength,
            lastModifiedDate = excluded.lastModifiedDate, originalFileName = excluded.originalFileName,
            localPath = COALESCE(NULLIF(excluded.localPath, ''), localPath))");
    const int written =
        WriteRows(upsert, attachments, [&](SqlStatement& statement, const Json::Value& attachment) {
            const std::string fileId = JsonGetString(attachment, "fileId");
            statement.BindAll(messageCode, fileId, FirstText(attachment, "filePath", "url"),
                              FirstText(attachment, "fileName", "name"),
                              FirstNumber(attachment, "fileLength", "size"),
                              FirstNumber(attachment, "lastModifiedDate", "lastModified"),
                              FirstText(attachment, "originalFileName", "name"),
                              paths == LocalPaths::Keep ? JsonGetString(attachment, "localPath") : "");
            return !fileId.empty();
        });
    if (written < 0) NoteWriteFailure();
    return written >= 0;
}

void CMessageDB::AddAttachInfo(Json::Value& note) {
    Json::Value attachments;
    SqlStatement row = PrepareQuery(R"(
        SELECT url, fileId, COALESCE(NULLIF(originalFileName, ''), fileName), fileName, localPath, fileLength
        FROM attachs WHERE messageCode=?)");
    row.Bind(1, JsonGetString(note, "messageCode"));
    while (row.NextRow()) {
        Json::Value& attachment = attachments.append(Json::objectValue);
        int column = 0;
        for (const char* member : {"url", "fileId", "name", "fileName", "localPath"}) {
            attachment[member] = std::string(row.GetText(column++));
        }
        attachment["size"] = Json::Int64(row.GetInt64(column));
    }
    if (!attachments.empty()) note["attachInfo"] = JsonToCompactString(attachments);
}

std::string CMessageDB::GetAttachLocalPath(std::string_view messageCode, std::string_view fileId) {
    SqlStatement row = PrepareQuery("SELECT localPath FROM attachs WHERE messageCode=? AND fileId=?");
    return row.BindAll(messageCode, fileId).NextRow() ? std::string(row.GetText(0)) : "";
}

void CMessageDB::SetAttachLocalPath(std::string_view messageCode, std::string_view fileId,
                                    std::string_view path) {
    Write("UPDATE attachs SET localPath=? WHERE messageCode=? AND fileId=?", path, messageCode, fileId);
}

int64_t CMessageDB::GetAttachFileLength(std::string_view messageCode, std::string_view fileId) {
    SqlStatement row = PrepareQuery("SELECT fileLength FROM attachs WHERE messageCode=? AND fileId=?");
    return row.BindAll(messageCode, fileId).NextRow() ? row.GetInt64(0) : 0;
}
