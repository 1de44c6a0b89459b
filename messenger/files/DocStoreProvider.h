// A company can keep the documents of its chats in a document store of its own, outside the messenger's
// servers. A provider knows how one kind of store is spoken to: it says what to send, and what an answer
// means. Who sends it is the document store's handler. Providers have no state. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <map>
#include <memory>
#include <optional>

#include "messenger/net/MultipartForm.h"

// As the account's configuration says.
struct DocStoreConfig {
    QString provider;
    QString uploadUrl;
    QString downloadUrl;
    QString deleteUrl;
    std::map<QString, QString> parameters = {};  // the provider's own

    std::string GetParameter(const QString& name) const;  // empty without one
};

struct DocStoreIdentity {
    QString accountUserId;  // whose stores are open: what the user typed
    QString currentUserId;
};

struct DocStoreCall {
    DocStoreConfig config;
    DocStoreIdentity identity;
    Json::Value document;  // what the page says of it
};

// A POST request: the form with the file, or else the JSON.
struct DocStoreRequest {
    QString url;
    FormTexts form = {};
    std::string json = {};
};

struct DocStoreReply {
    bool isOk = false;
    QString message = {};       // why not; may be empty
    Json::Value document = {};  // after an upload, what the page has to know to get it back
};

class IDocStoreProvider {
public:
    virtual ~IDocStoreProvider() = default;

    // As the configuration calls it.
    virtual QString GetName() const = 0;

    // Nothing when the configuration or the page's request lacks something.
    virtual std::optional<DocStoreRequest> MakeUpload(const DocStoreCall& call) const = 0;
    virtual std::optional<DocStoreRequest> MakeDownload(const DocStoreCall& call) const = 0;
    virtual std::optional<DocStoreRequest> MakeDelete(const DocStoreCall& call) const = 0;

    // The answers to an upload and to a deletion.
    virtual DocStoreReply ReadUploaded(const DocStoreCall& call, const std::string& answer) const = 0;
    virtual DocStoreReply ReadDeleted(const std::string& answer) const = 0;

    // What has come in place of a document, which may be any file: nothing unless it is an error.
    virtual std::optional<QString> ReadDownloadError(const std::string& file) const = 0;
};

using DocStoreProviders = std::map<QString, std::shared_ptr<const IDocStoreProvider>>;  // by name
const DocStoreProviders& GetDocStoreProviders();
