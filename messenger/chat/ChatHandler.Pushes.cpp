#include "messenger/chat/ChatHandler.h"

// Not there yet: the pages hear of the push, but nothing is stored.
bool CChatHandler::OnPush(int, const Json::Value&) {
    return false;
}
