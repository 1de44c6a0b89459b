// The commands that nobody has built yet. Each refuses; whoever builds one takes it out of here.

#include "messenger/notes/NotiHandler.h"

#define UNBUILT(handler, command)                                                \
    void handler::command(const JsRequestContext& context, const Json::Value&) { \
        Refuse(context, -404, "not supported: " #command);                       \
    }

UNBUILT(CNotiHandler, syncNoti)
UNBUILT(CNotiHandler, getNotiCounts)
UNBUILT(CNotiHandler, loadMoreNotis)
UNBUILT(CNotiHandler, readNoti)
UNBUILT(CNotiHandler, readAllNotis)
UNBUILT(CNotiHandler, deleteNoti)
