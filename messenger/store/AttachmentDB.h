// Where the attachments that the account has sent or received lie on this machine: attachment.db. The file
// handler decides what an attachment's key is.
//
// A file belongs to the key that was last given it: other keys lose it. Any thread may call.
#pragma once

#include <string>
#include <string_view>

#include "messenger/store/Database.h"

class CAttachmentDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Attachment;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::General;

    explicit CAttachmentDB(const StoreLocation& location);

    // "" and 0 when the key has no file.
    std::string GetPath(std::string_view key);
    int64_t GetFileSize(std::string_view key);

    bool PutPath(std::string_view key, std::string_view path, int64_t fileSize, int64_t updatedAt);

private:
    void FillSchema(SchemaStatements& schema) const override;
    bool IsOnlyCopy() const override { return true; }
};
