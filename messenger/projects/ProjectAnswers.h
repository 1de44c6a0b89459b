// What project.db can answer in the server's place, and what it learns from the server's own answers. On the
// Project lane; answers with many issues take their time.
#pragma once

#include <json/value.h>

#include <optional>
#include <string>

#include "messenger/store/ProjectDB.h"

// {"errorCode": 0} with these rows.
Json::Value AnswerWith(const char* member, Json::Value rows);

// {"errorCode": 0} with the issues of all projects.
std::string AnswerWithAllIssues(CProjectDB& store);

// The answer to a project command, as the server would give it. No value when the store can't tell.
std::optional<std::string> AnswerLocally(CProjectDB& store, uint16_t command, const Json::Value& body,
                                         const std::string& ownUserId = {});

// Stores what the command has changed. In the caller's transaction.
void ApplyApiResult(CProjectDB& store, uint16_t command, const Json::Value& body, const Json::Value& result,
                    const std::string& ownUserId);
