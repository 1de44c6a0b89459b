// Gives the pages the small pictures of photos in chats. Each is fetched from the organisation's server once,
// for all who ask meanwhile, and few at a time: a page may ask for hundreds. Then it lies in the cache on the
// disk (MediaPaths.h) or, when only the collection's window shows it, in memory (CollectionThumbnails.h).
//
// The bridge owns it. UI thread; the General lane works on the disk.
#pragma once

#include <json/value.h>

#include <QString>
#include <deque>
#include <map>
#include <vector>

#include "messenger/net/TransferClient.h"
#include "messenger/page/ICommandHandler.h"

class CThumbnailHandler final : public ICommandHandler {
public:
    // The client outlives it.
    explicit CThumbnailHandler(CTransferClient& transfers) : transfers_(transfers) {}

    // The pages' command. The answer says where the page can load the picture.
    void getThumbnail(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    void RequestThumbnails();
    void SaveThumbnail(const QString& address, const HttpAnswer& answer);
    bool IsForCollectionAlone(const QString& address) const;
    enum class ThumbnailFrom { Cache, Memory, Server, Nowhere };
    void AnswerThumbnail(const QString& address, ThumbnailFrom source);

    CTransferClient& transfers_;

    std::map<QString, std::vector<JsRequestContext>> waiters_;  // by address
    std::deque<QString> queue_;                                 // addresses that are to be asked for
    std::map<QString, CTransferClient::Id> requests_;           // by address
    bool isCachePruned_ = false;
};
