#include "messenger/projects/ProjectAnswers.h"

#include "messenger/net/KelCommands.h"
#include "messenger/page/Answers.h"
#include "messenger/store/StoreJson.h"

namespace {

Json::Value AnswerWith(const char* member, Json::Value rows) {
    Json::Value answer = SuccessAnswer();
    answer[member] = std::move(rows);
    return answer;
}

}  // namespace

std::optional<Json::Value> AnswerLocally(CProjectDB& store, uint16_t command, const Json::Value& body,
                                         const std::string& /*ownUserId*/) {
    const std::string projectCode = JsonTextMember(body, "projectCode");
    if (command == KelCommand::GetIssues && !projectCode.empty()) {
        return AnswerWith("issues", store.GetProjectIssuesJson(projectCode));
    }
    return {};
}
