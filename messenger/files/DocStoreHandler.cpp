#include "messenger/files/DocStoreHandler.h"

#include <QFile>
#include <QFileInfo>
#include <atomic>
#include <cerrno>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/Text.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/files/ChatThumbnail.h"
#include "messenger/files/LocalCopies.h"
#include "messenger/files/PartialFile.h"
#include "messenger/files/UploadChunkStore.h"
#include "messenger/page/Command.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbReply.h"

using namespace std::chrono_literals;

namespace {

constexpr char kSource[] = "docstore";  // as chats call it
constexpr qint64 kLongestError = 16 * 1024;

DocStoreConfig LoadDocStoreConfig() {
    const DBMgr& stores = DBMgr::GetInstance();
    DocStoreConfig config{.provider = stores.GetConfig("docstore.provider"),
                          .uploadUrl = stores.GetConfig("docstore.url.upload"),
                          .downloadUrl = stores.GetConfig("docstore.url.download"),
                          .deleteUrl = stores.GetConfig("docstore.url.delete")};
    const QString prefix = "docstore.param.";
    const Json::Value parameters = stores.GetConfigJson(prefix);
    for (const std::string& key : parameters.getMemberNames()) {
        config.parameters[QString::fromStdString(key).mid(prefix.size())] =
            JsonGetCString(parameters, key.c_str());
    }
    return config;
}

}  // namespace

// One document on its way to the store or from there.
struct DocStoreTask {
    DocStoreCall call;
    std::shared_ptr<const IDocStoreProvider> provider;  // none for an unknown store
    JsRequestContext context;
    const char* progressEvent = "";
    QString fileName;

    std::atomic<int64_t> bytesDone = 0;
    std::atomic<int64_t> totalBytes = 0;  // 0: unknown
    int toldPercent = -1;
    CTransferClient::Id request = 0;

    QFile file;                // that is sent, or that has come so far
    bool isTemporary = false;  // it goes with the task
    QString savedPath;         // where the user has the document now, or wants it

    DocStoreTask(const JsRequestContext& asked, const Json::Value& document)
        : call{LoadDocStoreConfig(), {GetAccountUserId(), GetCurrentUserId()}, document},
          context(asked),
          fileName(JsonGetCString(document, "fileName")) {
        const auto found = GetDocStoreProviders().find(call.config.provider);
        if (found != GetDocStoreProviders().end()) provider = found->second;
    }
    ~DocStoreTask() {
        if (isTemporary) file.remove();
    }

    // What went wrong, for the page. That may say of any file that it is a temporary one, and the user's own
    // must stay.
    QString FindSource(bool isCalledTemporary) {
        if (file.fileName().isEmpty()) {
            const std::string base64 = JsonGetString(call.document, "base64");
            if (base64.empty()) return "temp file not found (nativeTempId/base64)";
            file.setFileName(MakeTempFilePath("ds", ".tmp"));
            isTemporary = true;
            QString problem;
            if (!DecodeBase64ToFile(base64, file.fileName(), problem)) return problem;
        } else {
            isTemporary = isCalledTemporary && IsInAppTempFolder(file.fileName());
        }
        totalBytes = file.size();
        return file.exists() ? "" : "file open failed";
    }

    // The answer's bytes, whatever they are: errors come as texts.
    bool Write(const HttpAnswer& begun, std::string_view bytes) {
        if (!file.isOpen() && !Create()) return false;
        totalBytes = std::atoll(std::string(begun.GetHeader("Content-Length")).c_str());
        bytesDone += bytes.size();
        return file.write(bytes.data(), bytes.size()) == static_cast<qint64>(bytes.size());
    }
    bool Create() {
        file.setFileName(MakeTempFilePath(kSource, ".part"));
        isTemporary = true;
        return file.open(QIODevice::WriteOnly | QIODevice::Unbuffered);
    }

    // What went wrong, or nothing when the document lies where the user wants it.
    QString Save(const HttpAnswer& answer, const QString& companyCode) {
        if (!file.isOpen() && IsSuccess(answer)) Create();      // the body of an empty file never comes
        const bool isWritten = file.error() == QFile::NoError;  // which closing it forgets
        file.close();
        if (!isWritten || file.error() != QFile::NoError) return "save file open failed";
        if (const auto error = ReadError()) return error->isEmpty() ? "download failed" : *error;
        if (answer.status == 0) return "no response";
        if (!IsSuccess(answer) || IsPageInPlaceOf(fileName, answer)) return "download failed";
        if (savedPath.isEmpty()) {
            savedPath = MoveToFreeName(file.fileName(), GetDownloadFolder(companyCode), fileName);
            return savedPath.isEmpty() ? "save file open failed" : "";
        }
        if (MoveOver(file.fileName(), savedPath)) return {};
        return QString("save to selected path failed (%1)").arg(errno);
    }

private:
    std::optional<QString> ReadError() {
        const bool canBeError = file.size() > 0 && file.size() < kLongestError;
        if (!canBeError || !file.open(QIODevice::ReadOnly)) return {};
        const std::string text = file.readAll().toStdString();
        file.close();
        return provider->ReadDownloadError(text);
    }
};

CDocStoreHandler& CDocStoreHandler::Instance() {
    static CDocStoreHandler& handler = *new CDocStoreHandler;  // its timer can't outlive the application
    return handler;
}

void CDocStoreHandler::RegisterExtensions(CExtensionRegistry& registry) {
    const auto addCommand = [&](const char* action, const char* replyName, const Command& command) {
        registry.AddCommand(action, [=, this](JsRequestContext context, const Json::Value& request) {
            context.replyName = replyName;
            if (GetOwnUserId().isEmpty()) return Refuse(context, -1, "not connected");
            command(context, request);
        });
    };
    registry.AddHandler(this);
    addCommand("uploadDocStore", "UploadDocStore", CommandOf(this, &CDocStoreHandler::uploadDocStore));
    addCommand("downloadDocStore", "DownloadDocStore", CommandOf(this, &CDocStoreHandler::downloadDocStore));
    addCommand("saveAsDocStore", "DownloadDocStore", CommandOf(this, &CDocStoreHandler::saveAsDocStore));
    addCommand("deleteChatDocStore", "DeleteChatDocStore",
               CommandOf(this, &CDocStoreHandler::deleteChatDocStore));
    registry.AddFileHook([this](const FileServices& services) { services_.emplace(services); });
}

void CDocStoreHandler::OnReset() {
    progressTimer_.Stop();
    dialogs_.CloseAll();
    for (const Task& task : std::exchange(tasks_, {})) services_->transfers.Cancel(task->request);
}

void CDocStoreHandler::Send(const Task& task, std::function<HttpRequest()> make,
                            std::function<void(const HttpAnswer&)> onAnswer) {
    tasks_.insert(task);
    if (!progressTimer_.IsActive()) progressTimer_.StartRepeating(500ms);
    const auto finish = [=, this](const HttpAnswer& answer) {
        tasks_.erase(task);
        onAnswer(answer);
    };
    task->request =
        services_->transfers.Send(std::move(make), InSession(finish), CTransferClient::Token::Never);
}

HttpRequest CDocStoreHandler::MakeRequest(const DocStoreRequest& wanted) const {
    HttpRequest request = services_->transfers.MakeRequest("POST", wanted.url).value_or(HttpRequest());
    request.headers = {{"User-Agent", "MorvaneTalk-DocStore/1.0"}};
    if (!wanted.json.empty()) request.headers.emplace_back("Content-Type", "application/json");
    request.body = wanted.json;
    return request;
}

void CDocStoreHandler::TellProgress() {
    for (const Task& task : tasks_) {
        if (task->bytesDone == 0) continue;
        const int64_t total = task->totalBytes;
        TellProgress(*task, total > 0 ? static_cast<int>(task->bytesDone * 100 / total) : 0);
    }
    if (tasks_.empty()) progressTimer_.Stop();
}

void CDocStoreHandler::TellProgress(DocStoreTask& task, int percent) const {
    if (std::exchange(task.toldPercent, percent) == percent) return;
    Json::Value event;
    event["event"] = task.progressEvent;
    event["progress"] = percent;
    event["fileName"] = task.fileName.toStdString();
    event["callbackId"] = task.context.callbackId.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CDocStoreHandler::uploadDocStore(const JsRequestContext& context, const Json::Value& request) {
    const auto task = std::make_shared<DocStoreTask>(context, request);
    task->progressEvent = "docStoreUploadProgress";
    if (task->call.config.provider.isEmpty()) return Refuse(context, -1, "config");
    if (!task->provider) return Refuse(context, -1, "provider");
    if (JsonGetCString(request, "channelName").trimmed().isEmpty()) {
        DebugLog("[DocStore] uploadDocStore 거절 — channelName 없음 (file=" + task->fileName + ")");
        return Refuse(context, -1, "channelName missing");
    }
    if (!task->provider->MakeUpload(task->call)) return Refuse(context, -1, "Missing config");

    const QString path = JsonGetCString(request, "nativeTempId");
    task->file.setFileName(path);
    const bool isTemporary = services_->chunkStore.Consume(path) || JsonGetBool(request, "_tempSource");
    RunDetachedWithReply(
        GetSession(), [=] { return task->FindSource(isTemporary); },
        [=, this](const QString& problem) {
            problem.isEmpty() ? SendDocument(task) : Refuse(context, -1, problem);
        });
}

void CDocStoreHandler::SendDocument(const Task& task) {
    const DocStoreRequest wanted = *task->provider->MakeUpload(task->call);
    const FormFile file{.name = task->fileName, .path = task->file.fileName(), .size = task->totalBytes};
    const auto make = [=, this] {
        HttpRequest request = MakeRequest(wanted);
        SetMultipartForm(request, wanted.form, file, [task](int64_t sent) { task->bytesDone = sent; });
        return request;
    };
    Send(task, make, [=, this](const HttpAnswer& answer) { OnUploaded(task, answer); });
}

void CDocStoreHandler::OnUploaded(const Task& task, const HttpAnswer& answer) {
    if (answer.status == 0) return Refuse(task->context, -1, "no response");
    const DocStoreReply reply = task->provider->ReadUploaded(task->call, answer.body);
    if (!reply.isOk || !IsSuccess(answer)) {
        return Refuse(task->context, -1,
                      reply.message.isEmpty() ? DescribeTransferFailure(answer) : reply.message);
    }
    TellProgress(*task, 100);
    // What was only made to be sent joins the files that the user has received.
    const auto keep = [task, companyCode = services_->people.GetCompanyCode(GetOwnUserId())] {
        const QString path = task->file.fileName();
        task->savedPath =
            task->isTemporary ? MoveToFreeName(path, GetDownloadFolder(companyCode), task->fileName) : path;
    };
    RunDetachedWithReply(GetSession(), keep, [=, this] { FinishUpload(task, reply.document); });
}

void CDocStoreHandler::FinishUpload(const Task& task, Json::Value document) {
    document["errorCode"] = 0;
    document["source"] = kSource;
    document["fileSize"] = task->totalBytes.load();
    document["localPath"] = task->savedPath.toStdString();
    SendChatThumbnail(services_->transfers, GetSession(), task->savedPath,
                      JsonGetCString(document, "fileName"), {}, [=, this](const ChatThumbnail& thumbnail) {
                          Json::Value answer = document;
                          thumbnail.AddTo(answer);
                          Answer(task->context, answer);
                      });
}

void CDocStoreHandler::downloadDocStore(const JsRequestContext& context, const Json::Value& request) {
    if (const Task task = MakeDownload(context, request)) StartDownload(task);
}

void CDocStoreHandler::saveAsDocStore(const JsRequestContext& context, const Json::Value& request) {
    const Task task = MakeDownload(context, request);
    if (!task) return;
    dialogs_.AskWhereToSave({.name = task->fileName, .filter = "모든 파일 (*)"},
                            [=, this](const QString& path) {
                                task->savedPath = path;
                                if (!path.isEmpty()) return StartDownload(task);
                                Json::Value answer = SuccessAnswer();
                                answer["canceled"] = true;
                                Answer(context, answer);
                            });
}

CDocStoreHandler::Task CDocStoreHandler::MakeDownload(const JsRequestContext& context,
                                                      const Json::Value& request) {
    auto task = std::make_shared<DocStoreTask>(context, request);
    task->progressEvent = "docStoreDownloadProgress";
    const char* problem = !task->provider                             ? "config/provider"
                          : !task->provider->MakeDownload(task->call) ? "Missing config"
                                                                      : nullptr;
    if (!problem) return task;
    AnswerDownload(*task, problem);
    return nullptr;
}

void CDocStoreHandler::StartDownload(const Task& task) {
    HttpRequest request = MakeRequest(*task->provider->MakeDownload(task->call));
    request.writeBody = [task](const HttpAnswer& begun, std::string_view bytes) {
        return task->Write(begun, bytes);
    };
    Send(
        task, [request] { return request; },
        [=, this](const HttpAnswer& answer) {
            const auto save = [=, companyCode = services_->people.GetCompanyCode(GetOwnUserId())] {
                return task->Save(answer, companyCode);
            };
            RunDetachedWithReply(GetSession(), save, [=, this](const QString& problem) {
                if (problem.isEmpty()) {
                    TellProgress(*task, 100);
                    const FilePlace place = GetFilePlace(task->call.document);
                    RecordSavedLocalPath({.channelCode = place.channelCode, .chatCode = place.chatCode},
                                         task->savedPath);
                }
                AnswerDownload(*task, problem);
            });
        });
}

void CDocStoreHandler::AnswerDownload(const DocStoreTask& task, const QString& problem) const {
    Json::Value answer = problem.isEmpty() ? SuccessAnswer() : ErrorAnswer(-1, problem);
    if (problem.isEmpty()) answer["path"] = task.savedPath.toStdString();
    answer["fileName"] = task.fileName.toStdString();
    Answer(task.context, answer);
}

// Documents of other sources aren't in the store: nothing is left to delete.
void CDocStoreHandler::deleteChatDocStore(const JsRequestContext& context, const Json::Value& request) {
    const auto answer = [=, this](bool isDeleted) {
        if (!context.HasCallbackId()) return context.Settle();
        if (!isDeleted) return Refuse(context, -1, "docstore delete failed");
        Json::Value success = SuccessAnswer();
        success["success"] = true;
        success["channelCode"] = JsonGetString(request, "channelCode");
        success["chatCode"] = JsonGetString(request, "chatCode");
        Answer(context, success);
    };
    const Json::Value& document = JsonGetMember(request, "additional");
    if (JsonGetString(document, "source") != kSource) return answer(true);
    const auto task = std::make_shared<DocStoreTask>(context, document);
    const auto wanted = task->provider ? task->provider->MakeDelete(task->call) : std::nullopt;
    if (!wanted) return answer(false);
    Send(
        task, [=, this] { return MakeRequest(*wanted); },
        [=](const HttpAnswer& reply) {
            answer(IsSuccess(reply) && task->provider->ReadDeleted(reply.body).isOk);
        });
}
