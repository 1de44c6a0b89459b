#include "messenger/net/SubscribeMgr.h"

#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"

namespace {

constexpr int kResendBatch = 2000;

}  // namespace

CSubscribeMgr& CSubscribeMgr::GetInstance() {
    static CSubscribeMgr instance;
    return instance;
}

void CSubscribeMgr::AddRef(const QString& userId, Subscribe subscribe) {
    const bool isNew = subscriptions_.insert(userId).second;
    if (!isNew || subscribe == Subscribe::Elsewhere) return;
    Json::Value userIds(Json::arrayValue);
    userIds.append(CStringToUtf8String(userId));
    Request(userIds);
}

void CSubscribeMgr::AddBatch(const Json::Value& userIds, Subscribe subscribe) {
    if (!userIds.isArray()) return;
    if (subscribe == Subscribe::Now) Request(userIds);
    for (const Json::Value& userId : userIds) {
        subscriptions_.insert(Utf8StringToCString(JsonScalarToString(userId)));
    }
}

CSubscribeMgr::Resent CSubscribeMgr::ResendAll() {
    int users = 0;
    std::vector<Json::Value> batches;
    for (const QString& userId : subscriptions_) {
        if (userId.isEmpty()) continue;
        if (users++ % kResendBatch == 0) batches.emplace_back(Json::arrayValue);
        batches.back().append(CStringToUtf8String(userId));
    }
    for (const Json::Value& batch : batches) Request(batch);
    return {users, static_cast<int>(batches.size())};
}

void CSubscribeMgr::Request(const Json::Value& userIds) {
    if (subscriber_) subscriber_->OnUserEvent(userIds);
}
