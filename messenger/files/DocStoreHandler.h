// The pages' commands for documents in a company's own document store. It joins the bridge as an extension,
// and what kind of store there is, if any, says the account's configuration (DocStoreProvider.h).
//
// One for the process. UI thread; files are worked on by threads of their own.
#pragma once

#include <QString>
#include <memory>
#include <optional>
#include <set>

#include "messenger/files/DocStoreProvider.h"
#include "messenger/net/TransferClient.h"
#include "messenger/page/ExtensionRegistry.h"
#include "messenger/page/FileDialogs.h"
#include "messenger/page/ICommandHandler.h"
#include "platform/Timer.h"

struct DocStoreTask;

class CDocStoreHandler final : public ICommandHandler {
public:
    static CDocStoreHandler& Instance();

    // Before the bridge is made.
    void RegisterExtensions(CExtensionRegistry& registry);

    // ---- The pages' commands, named like their actions

    void uploadDocStore(const JsRequestContext& context, const Json::Value& request);
    void downloadDocStore(const JsRequestContext& context, const Json::Value& request);
    void saveAsDocStore(const JsRequestContext& context, const Json::Value& request);
    void deleteChatDocStore(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    using Task = std::shared_ptr<DocStoreTask>;

    // Sends the request, whose answer ends the task's transfer.
    void Send(const Task& task, std::function<HttpRequest()> make,
              std::function<void(const HttpAnswer& answer)> onAnswer);
    HttpRequest MakeRequest(const DocStoreRequest& wanted) const;
    void TellProgress();
    void TellProgress(DocStoreTask& task, int percent) const;

    void SendDocument(const Task& task);
    void OnUploaded(const Task& task, const HttpAnswer& answer);
    void FinishUpload(const Task& task, Json::Value document);

    Task MakeDownload(const JsRequestContext& context, const Json::Value& request);  // answers when it can't
    void StartDownload(const Task& task);
    void AnswerDownload(const DocStoreTask& task, const QString& problem) const;

    std::optional<FileServices> services_;
    std::set<Task> tasks_;  // whose bytes are on their way
    FileDialogs dialogs_;
    Timer progressTimer_{[this] { TellProgress(); }};
};
