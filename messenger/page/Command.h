// What runs when a page asks for an action. A command gets the whole request, and its context when it answers
// after it has returned.
#pragma once

#include <json/value.h>

#include <functional>

#include "messenger/page/JsRequestContext.h"

using Command = std::function<void(const JsRequestContext& context, const Json::Value& request)>;

// The command that calls this method of this object.
template <typename Object, typename Class>
Command CommandOf(Object* object, void (Class::*method)(const JsRequestContext&, const Json::Value&)) {
    return [object, method](const JsRequestContext& context, const Json::Value& request) {
        (object->*method)(context, request);
    };
}

template <typename Object, typename Class>
Command CommandOf(Object* object, void (Class::*method)(const Json::Value&)) {
    return
        [object, method](const JsRequestContext&, const Json::Value& request) { (object->*method)(request); };
}
