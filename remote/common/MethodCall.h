// The way from a task (platform/Task.h) to the other end of a method channel:
//
//     const MethodAnswer answer = co_await Call(channel, "deviceName");
#pragma once

#include "platform/Awaiters.h"
#include "remote/common/MethodChannel.h"

namespace rc {

inline Answer<MethodAnswer> Call(MethodChannel::End& channel, std::string method,
                                 rcjson::Value arguments = {}) {
    return Answer<MethodAnswer>(
        [&channel, method = std::move(method), arguments = std::move(arguments)](auto onAnswer) {
            channel.Invoke(method, arguments, std::move(onAnswer));
        });
}

}  // namespace rc
