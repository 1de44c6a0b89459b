// What runs when a page asks for an action: it gets the whole request, and the context under which to answer,
// now or later.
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
