#include "messenger/page/LocalPrefsHandler.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/UserSettingDB.h"

namespace {

constexpr char kSignedOut[] = "로그인 전";
constexpr QLatin1String kPrefix("localprefs/");

// What is wrong with the first of them that can't be stored; empty when nothing is.
QString FindFault(const Json::Value& prefs) {
    if (!prefs.isObject()) return "prefs 는 객체여야 한다";
    for (const std::string& name : prefs.getMemberNames()) {
        if (name.empty()) return "빈 키";
        if (!prefs[name].isString() && !prefs[name].isNull()) return "값은 문자열 또는 null 이어야 한다";
    }
    return {};
}

bool Store(const std::string& name, const Json::Value& value) {
    const QString key = kPrefix + Utf8ToCStringJson(name);
    DBMgr& stores = DBMgr::GetInstance();
    return value.isNull() ? stores.DeleteUserConfig(key)
                          : stores.SetUserConfig(key, Utf8ToCStringJson(value.asString()));
}

}  // namespace

// The stores outlive a sign-out.
bool CLocalPrefsHandler::IsReady() const {
    return !GetOwnUserId().isEmpty() && DBMgr::GetInstance().Get<CUserSettingDB>();
}

void CLocalPrefsHandler::getLocalPrefs(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    if (!IsReady()) {
        answer["errorCode"] = -1;
        answer["errorMsg"] = kSignedOut;
        return Answer(context, answer);
    }
    DBMgr& stores = DBMgr::GetInstance();
    Json::Value prefs = Json::objectValue;
    for (const QString& key : stores.GetConfigKeysWithPrefix(kPrefix)) {
        prefs[key.mid(kPrefix.size()).toStdString()] = stores.GetConfig(key).toStdString();
    }
    answer["errorCode"] = 0;
    answer["prefs"] = prefs;
    Answer(context, answer);
}

void CLocalPrefsHandler::setLocalPrefs(const JsRequestContext& context, const Json::Value& request) {
    if (!IsReady()) return ReplyResult(context, kSignedOut);
    const Json::Value& prefs = JsonGetMember(request, "prefs");
    const QString fault = FindFault(prefs);
    if (!fault.isEmpty()) return ReplyResult(context, fault);
    for (const std::string& name : prefs.getMemberNames()) {
        if (Store(name, prefs[name])) continue;
        DebugLog("[LocalPrefs] 저장 실패");
        return ReplyResult(context, "저장 실패");
    }
    ReplyResult(context, {});
}

void CLocalPrefsHandler::ReplyResult(const JsRequestContext& context, const QString& message) const {
    Json::Value answer;
    answer["ok"] = message.isEmpty();
    if (!message.isEmpty()) {
        answer["errorCode"] = -1;
        answer["errorMsg"] = message.toStdString();
    }
    Answer(context, answer);
}
