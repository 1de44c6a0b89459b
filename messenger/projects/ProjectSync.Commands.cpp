#include "messenger/projects/ProjectSync.h"
#include "messenger/common/Json.h"
#include "messenger/projects/ProjectAnswers.h"
#include "messenger/store/StoreJobs.h"

void CProjectSync::ApiPost(const JsRequestContext& context, uint16_t command, const Json::Value& body) {
    const auto answerLocally = [=, ownUserId = GetOwnUserId().toStdString()](CProjectDB& store) {
        const std::optional<Json::Value> answer = AnswerLocally(store, command, body, ownUserId);
        return answer ? std::optional(JsonToUtf8(*answer)) : std::nullopt;
    };
    AskStore<CProjectDB>(GetSession(), answerLocally, [=, this](const std::optional<std::string>& answer) {
        answer ? bridge_->ResolveRaw(context, *answer) : Refuse(context, -1, "요청 실패");
    });
}

void CProjectSync::ReadThread(const JsRequestContext&, uint16_t, const Json::Value&,
                              std::function<void()> otherwise) {
    otherwise();
}
