// Speaks to a Papyra document store. Requests and answers are JSON with a header; a file travels as a form.
#pragma once

#include "messenger/files/DocStoreProvider.h"

class CPapyraProvider final : public IDocStoreProvider {
public:
    QString GetName() const override { return "papyra"; }
    std::optional<DocStoreRequest> MakeUpload(const DocStoreCall& call) const override;
    std::optional<DocStoreRequest> MakeDownload(const DocStoreCall& call) const override;
    std::optional<DocStoreRequest> MakeDelete(const DocStoreCall& call) const override;
    DocStoreReply ReadUploaded(const DocStoreCall& call, const std::string& answer) const override;
    DocStoreReply ReadDeleted(const std::string& answer) const override;
    std::optional<QString> ReadDownloadError(const std::string& file) const override;
};
