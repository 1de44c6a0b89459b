// What project.db can answer in the server's place. Any thread; answers with many issues take their time.
#pragma once

#include <json/value.h>

#include <optional>
#include <string>

#include "messenger/store/ProjectDB.h"

// The answer to a project command, as the server would give it. No value when the store can't tell.
std::optional<Json::Value> AnswerLocally(CProjectDB& store, uint16_t command, const Json::Value& body,
                                         const std::string& ownUserId);
