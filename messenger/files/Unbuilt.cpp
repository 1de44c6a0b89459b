// The commands that nobody has built yet. Each refuses; whoever builds one takes it out of here.

#include "messenger/files/FileHandler.h"

#define UNBUILT(handler, command)                                                \
    void handler::command(const JsRequestContext& context, const Json::Value&) { \
        Refuse(context, -404, "not supported: " #command);                       \
    }
