#include "messenger/bridge/DesktopHandler.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/windows/ExternalBrowser.h"

namespace {

QString WindowShakeResultName(ShakeResult result) {
    switch (result) {
        case ShakeResult::Ok:
            return "ok";
        case ShakeResult::Invalid:
            return "invalid";
        case ShakeResult::Dragging:
            return "dragging";
        case ShakeResult::Stopped:
            return "stopped";
        case ShakeResult::Hidden:
            return "hidden";
        case ShakeResult::Minimized:
            return "minimized";
        case ShakeResult::Fullscreen:
            return "fullscreen";
        case ShakeResult::Maximized:
            return "maximized";
        case ShakeResult::Unsupported:
            break;
    }
    return "unsupported";
}

}  // namespace

// The user has signed out.
void CDesktopHandler::OnReset() {
    banner_.Cancel();
    voice_.Stop();
}

void CDesktopHandler::AnswerOk(const JsRequestContext& context, bool isOk, const QString& reason) const {
    Json::Value answer;
    answer["ok"] = isOk;
    if (!reason.isEmpty()) answer["reason"] = reason.toStdString();
    Answer(context, answer);
}

void CDesktopHandler::windowShake(const JsRequestContext& context, const Json::Value& request) {
    IMainWindow* window = bridge_->GetMainWindow();
    if (!window) return AnswerOk(context, false, WindowShakeResultName(ShakeResult::Unsupported));
    if (JsonGetBool(request, "stopVoice")) return StopVoice(context);

    const int amplitude = JsonGetInt(request, "amplitudePx");
    const int durationMs = JsonGetInt(request, "durationMs");
    const bool isStop = JsonGetBool(request, "stop");
    const ShakeResult result = isStop ? window->StopShake() : window->StartShake(amplitude, durationMs);
    if (isStop) banner_.Cancel();
    const QString reason = WindowShakeResultName(result);
    AnswerOk(context, result == ShakeResult::Ok || result == ShakeResult::Stopped, reason);

    const QString mode = JsonGetCString(request, "mode", "-");
    if (!isStop && JsonGetBool(request, "voice")) {
        voice_.Speak(mode == "summon" ? CPokeVoice::Kind::Summons : CPokeVoice::Kind::Poke,
                     JsonGetInt(request, "level", 1), JsonGetCString(request, "text"));
    }
    DebugLog(QString("[WindowShake] mode=%1 amp=%2 dur=%3 stop=%4 -> %5")
                 .arg(mode)
                 .arg(amplitude)
                 .arg(durationMs)
                 .arg(isStop)
                 .arg(reason));
}

void CDesktopHandler::StopVoice(const JsRequestContext& context) {
    const bool isReady = voice_.IsReady();
    const QString reason = WindowShakeResultName(isReady ? ShakeResult::Stopped : ShakeResult::Unsupported);
    voice_.Stop();
    AnswerOk(context, isReady, reason);
    DebugLog("[WindowShake] stopVoice -> " + reason);
}

void CDesktopHandler::pokeBanner(const JsRequestContext& context, const Json::Value& request) {
    if (JsonGetBool(request, "retextOnly")) return ReplaceBannerText(context, request);

    const QString text = JsonGetCString(request, "text");
    const QString sender = JsonGetCString(request, "fromName");
    const CPokeBanner::Stay stay = {.durationMs = JsonGetInt(request, "durationMs"),
                                    .holdWhileIdle = JsonGetBool(request, "holdWhileIdle"),
                                    .idleThresholdMs = JsonGetInt(request, "idleThresholdMs"),
                                    .maxHoldMs = JsonGetInt(request, "maxHoldMs")};
    const bool isShown = banner_.Show(text, sender, stay);
    AnswerOk(context, isShown, isShown ? "" : text.isEmpty() ? "invalid" : "unsupported");
    DebugLog(QString("[PokeBanner] 요청 dur=%1 from=%2 len=%3 hold=%4 idleTh=%5 maxHold=%6 -> %7")
                 .arg(stay.durationMs)
                 .arg(sender)
                 .arg(text.size())
                 .arg(stay.holdWhileIdle)
                 .arg(stay.idleThresholdMs)
                 .arg(stay.maxHoldMs)
                 .arg(isShown ? "ok" : "fail"));
}

// New words for a banner that waits for its reader, who will see only these.
void CDesktopHandler::ReplaceBannerText(const JsRequestContext& context, const Json::Value& request) {
    const QString text = JsonGetCString(request, "text");
    const QString sender = JsonGetCString(request, "fromName");
    const bool isValid = JsonGetBool(request, "holdWhileIdle") && !text.isEmpty();
    const QString reason = !isValid ? "invalid" : banner_.ReplaceText(text, sender) ? "" : "not_showing";
    AnswerOk(context, isValid, reason);
    DebugLog(QString("[PokeBanner] 글자 교체 요청 from=%1 len=%2 -> ok=%3 %4")
                 .arg(sender)
                 .arg(text.size())
                 .arg(isValid)
                 .arg(reason));
}

void CDesktopHandler::openExternalUrl(const JsRequestContext& context, const Json::Value& request) {
    const QString url = JsonGetCString(request, "url");
    const QString browser = JsonGetCString(request, "browser");
    const BrowserResult result = OpenInExternalBrowser(url, browser);
    const int errorCode = static_cast<int>(result);
    if (result != BrowserResult::Success) {
        DebugLog(QString("[ExtBrowser] 실패 result=%1 browser='%2' url=%3")
                     .arg(errorCode)
                     .arg(browser, RedactUrlQuery(url)));
    }
    Json::Value answer;
    answer["errorCode"] = errorCode;
    answer["success"] = result == BrowserResult::Success;
    answer["browser"] = browser.isEmpty() ? "default" : browser.toStdString();
    Answer(context, answer);
}
