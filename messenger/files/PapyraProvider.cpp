#include "messenger/files/PapyraProvider.h"

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"

namespace {

constexpr size_t kLongestMessage = 300;

std::string GetFolderPath(const DocStoreCall& call) {
    return "/" + JsonGetString(call.document, "channelName") + "/대화방";
}

// Where the document lies, as the page has it from the upload.
Json::Value MakeParameter(const DocStoreCall& call) {
    Json::Value parameter;
    for (const char* name : {"docDriveID", "folderPath", "fileName"}) {
        const Json::Value& value = JsonGetMember(call.document, name);
        parameter[name] = value.isNull() ? "" : value;
    }
    return parameter;
}

std::string MakeEnvelope(const DocStoreCall& call, const Json::Value& parameter) {
    Json::Value envelope;
    Json::Value& header = envelope["header"];
    header["esntlId"] = CStringToUtf8String(call.identity.currentUserId);
    header["systemID"] = call.config.GetParameter("system-id");
    header["userID"] = CStringToUtf8String(call.identity.accountUserId);
    envelope["parameter"] = parameter;
    return JsonToUtf8(envelope);
}

// Some answers are nothing but the header.
const Json::Value& GetHeader(const Json::Value& answer) {
    const Json::Value& header = JsonGetMember(answer, "header");
    return header.isNull() ? answer : header;
}

DocStoreReply ParseDocStoreResponse(const std::string& answer) {
    const Json::Value parsed = ParseJsonUtf8(answer);
    const Json::Value& header = GetHeader(parsed);
    DocStoreReply reply;
    reply.isOk = JsonGetString(header, "resFlag") == "S";
    if (reply.isOk) return reply;
    reply.message = JsonGetMember(header, "resDetailMsg").isNull()
                        ? Utf8StringToCString(answer.substr(0, kLongestMessage))
                        : JsonGetCString(header, "resDetailMsg");
    return reply;
}

}  // namespace

std::optional<DocStoreRequest> CPapyraProvider::MakeUpload(const DocStoreCall& call) const {
    const std::string systemId = call.config.GetParameter("system-id");
    const std::string driveId = call.config.GetParameter("drive-id");
    if (call.config.uploadUrl.isEmpty() || systemId.empty() || driveId.empty()) return {};
    return DocStoreRequest{.url = call.config.uploadUrl,
                           .form = {{"userID", CStringToUtf8String(call.identity.accountUserId)},
                                    {"esntlId", CStringToUtf8String(call.identity.currentUserId)},
                                    {"systemID", systemId},
                                    {"docDriveID", driveId},
                                    {"folderPath", GetFolderPath(call)},
                                    {"fileName", JsonGetString(call.document, "fileName")},
                                    {"isOverwrite", "N"}}};
}

std::optional<DocStoreRequest> CPapyraProvider::MakeDownload(const DocStoreCall& call) const {
    if (call.config.downloadUrl.isEmpty() || call.config.GetParameter("system-id").empty()) return {};
    return DocStoreRequest{.url = call.config.downloadUrl, .json = MakeEnvelope(call, MakeParameter(call))};
}

std::optional<DocStoreRequest> CPapyraProvider::MakeDelete(const DocStoreCall& call) const {
    const bool isNamed = call.document.isObject() && call.document.isMember("docDriveID");
    if (call.config.deleteUrl.isEmpty() || call.config.GetParameter("system-id").empty() || !isNamed) {
        return {};
    }
    Json::Value parameter = MakeParameter(call);
    parameter["deleteType"] = "delete";
    return DocStoreRequest{.url = call.config.deleteUrl, .json = MakeEnvelope(call, parameter)};
}

DocStoreReply CPapyraProvider::ReadUploaded(const DocStoreCall& call, const std::string& answer) const {
    DocStoreReply reply = ParseDocStoreResponse(answer);
    if (!reply.isOk) return reply;
    const std::string name = JsonGetString(JsonGetMember(ParseJsonUtf8(answer), "resDatas"), "fileName");
    if (name.empty()) return {.message = "upload response missing resDatas.fileName"};
    reply.document["docDriveID"] = call.config.GetParameter("drive-id");
    reply.document["folderPath"] = GetFolderPath(call);
    reply.document["fileName"] = name;
    return reply;
}

DocStoreReply CPapyraProvider::ReadDeleted(const std::string& answer) const {
    return ParseDocStoreResponse(answer);
}

std::optional<QString> CPapyraProvider::ReadDownloadError(const std::string& file) const {
    const Json::Value parsed = ParseJsonUtf8(file);
    const Json::Value& header = GetHeader(parsed);
    if (JsonGetMember(header, "resFlag").isNull() || JsonGetString(header, "resFlag") == "S") return {};
    return JsonGetCString(header, "resDetailMsg");
}
