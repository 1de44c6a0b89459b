// Panels are parts of the main page in windows of their own. They may lead the main page somewhere, and it
// asks which of them are open.

#include <QRegularExpression>
#include <cmath>

#include "messenger/bridge/PopupHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/windows/PopupWindowPool.h"

namespace {

constexpr Json::ArrayIndex kMostParameters = 16;
constexpr qsizetype kLongestParameter = 1024;

bool IsPlainParameter(const std::string& name, const Json::Value& value) {
    static const QRegularExpression form("^[A-Za-z][A-Za-z0-9_]{0,39}\\z");
    if (name == "nav" || !form.match(QString::fromStdString(name)).hasMatch()) return false;
    if (value.isString()) return QString::fromStdString(value.asString()).size() <= kLongestParameter;
    return value.isNumeric() && std::isfinite(value.asDouble());
}

// The main page takes the parameters for its own, so they are plain texts and numbers under plain names.
Json::Value SelectParameters(const Json::Value& given) {
    Json::Value selected = Json::objectValue;
    if (!given.isObject()) return selected;
    for (const std::string& name : given.getMemberNames()) {
        if (selected.size() >= kMostParameters) break;
        if (IsPlainParameter(name, given[name])) selected[name] = given[name];
    }
    return selected;
}

}  // namespace

void CPopupHandler::navigateMain(const JsRequestContext& context, const Json::Value& request) {
    if (popups_.FindWindowType(context.sourceWindow) != PopupWindowType::Panel) {
        return DebugLog(QString("[Panel] navigateMain 무시 — 패널 창이 아님(from=%1)")
                            .arg(context.HasSourceWindow() ? "popup" : "main"));
    }
    const QString nav = JsonGetCString(request, "nav");
    if (!IsValidPanelKey(nav)) {
        return DebugLog(QString("[Panel] navigateMain 무시 — nav 규칙 밖 (len=%1)").arg(nav.size()));
    }
    Json::Value detail = SelectParameters(JsonGetMember(request, "params"));
    DebugLog(QString("[Panel] navigateMain nav=%1 params=%2").arg(nav).arg(detail.size()));
    detail["nav"] = nav.toStdString();
    if (IMainWindow* window = bridge_->GetMainWindow()) window->ShowAndActivateWindow();
    bridge_->ExecuteScriptInMain(
        "window.dispatchEvent(new CustomEvent('kelNavigate',{detail:" + JsonToCString(detail) + "}))");
}

void CPopupHandler::listPanelWindows(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer = SuccessAnswer();
    answer["navs"] = Json::arrayValue;
    for (const QString& key : popups_.ListWindowsOfType(PopupWindowType::Panel)) {
        const QString nav = ParsePanelWindowKey(key);
        if (!nav.isEmpty()) answer["navs"].append(nav.toStdString());
    }
    bridge_->ResolveToSource(context, answer);
}
