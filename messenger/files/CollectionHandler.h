// What the chats of a room have collected: its photos, files, links and votes, page by page. All comes from
// this machine's store, and is found out anew for each request.
//
// The bridge owns the handler. UI thread.
#pragma once

#include <functional>

#include "messenger/directory/UserDirectory.h"
#include "messenger/files/CollectionPage.h"
#include "messenger/page/ICommandHandler.h"

class CCollectionHandler final : public ICommandHandler {
public:
    // The directory outlives it.
    explicit CCollectionHandler(const CUserDirectory& people) : people_(people) {}

    // "chat.collection": a page of one kind.
    void OnChatCollection(const JsRequestContext& context, const Json::Value& request);

    // "chat.collection.fetchOlder": nothing older is left to fetch.
    void OnChatCollectionFetchOlder(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    void FindFiles(CollectionPage page, CollectionKind kind,
                   const std::function<void(const CollectionPage&)>& onFound);

    const CUserDirectory& people_;
};
