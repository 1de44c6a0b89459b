#include "messenger/page/SettingsHandler.h"

#include <cerrno>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/AutoStart.h"
#include "messenger/page/Preferences.h"
#include "platform/Folders.h"

namespace {

Json::Value OkAnswer() {
    Json::Value answer;
    answer["ok"] = true;
    return answer;
}

}  // namespace

CSettingsHandler::CSettingsHandler(std::function<void()> moveNotifications)
    : moveNotifications_(std::move(moveNotifications)) {
    worker_.setMaxThreadCount(1);
}

void CSettingsHandler::getAutoStartEnabled(const JsRequestContext& context, const Json::Value&) {
    worker_.start([=, this, handler = anchor_.GetTarget()] {
        Json::Value answer;
        answer["enabled"] = IsAutoStartEnabled();
        PostToUi(handler, [=, this] { Answer(context, answer); });
    });
}

void CSettingsHandler::setAutoStartEnabled(const JsRequestContext& context, const Json::Value& request) {
    const bool isEnabled = JsonGetBool(request, "enabled");
    worker_.start([=, this, handler = anchor_.GetTarget()] {
        const int error = SetAutoStart(isEnabled);
        PostToUi(handler, [=, this] { OnAutoStartSet(context, isEnabled, error); });
    });
}

void CSettingsHandler::OnAutoStartSet(const JsRequestContext& context, bool isEnabled, int error) const {
    if (error != 0) {
        const char* reason = error == EACCES ? ": 액세스 거부 — 보안정책/보안프로그램 차단 가능성" : "";
        return Refuse(context, error, QString("레지스트리 쓰기 실패 (오류 %1%2)").arg(error).arg(reason));
    }
    DebugLog(QString("[Flow]   setAutoStartEnabled(%1) — Run '%2'")
                 .arg(isEnabled)
                 .arg(GetAutoStartValueName(GetProgramPath())));
    Answer(context, OkAnswer());
}

void CSettingsHandler::getNotificationPosition(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    answer["position"] = GetNotificationPosition().toStdString();
    Answer(context, answer);
}

void CSettingsHandler::setNotificationPosition(const JsRequestContext& context, const Json::Value& request) {
    const QString position = JsonGetCString(request, "position");
    if (!IsValidNotificationPosition(position)) return Refuse(context, -1, "invalid position");
    SetNotificationPosition(position);
    moveNotifications_();
    DebugLog(QString("[Flow]   setNotificationPosition %1 적용").arg(position));
    Answer(context, OkAnswer());
}
