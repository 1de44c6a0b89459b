#include "messenger/channels/ChannelCache.h"

const Json::Value* CChannelCache::Find(const QString& channelCode) const {
    const auto channel = channels_.find(channelCode);
    return channel == channels_.end() ? nullptr : &channel->second;
}

Json::Value CChannelCache::ToArray() const {
    Json::Value all(Json::arrayValue);
    for (const auto& [code, channel] : channels_) all.append(channel);
    return all;
}
