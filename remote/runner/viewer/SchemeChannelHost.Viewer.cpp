// From the viewer page's first load to the session's end.

#include <utility>

#include "remote/common/Log.h"
#include "remote/common/Origin.h"
#include "remote/runner/viewer/LaunchInjection.h"
#include "remote/runner/viewer/SchemeChannelHost.h"

namespace rc {

void SchemeChannelHost::OnViewerPageEvent(ViewerWebView::Event event, const std::string& text, int code) {
    switch (event) {
        case ViewerWebView::Event::PageLoaded:
            return OnPageLoaded(text);
        case ViewerWebView::Event::HttpError:
            return EndViewer("httpError", {{"code", code}});
        case ViewerWebView::Event::LoadFailed:
            return EndViewer("resourceError", {{"code", code}});
        case ViewerWebView::Event::SessionEnded:
            Log(LogLevel::Info, "viewer session ended: %s", text.c_str());
            return EndViewer(text);
    }
}

// The nonce serves once: after another load there is none, whether the page was reloaded or has followed a
// link.
void SchemeChannelHost::OnPageLoaded(const std::string& address) {
    if (pendingViewerNonce_.empty()) return EndViewer("noNonce");
    if (!OriginMatches(expectedOrigin_, address)) return EndViewer("originMismatch");
    parts_.backend.BackendExchange(beBaseUrl_, std::exchange(pendingViewerNonce_, {}),
                                   [this](const ExchangeResult& result) { OnViewerExchangeResult(result); });
}

void SchemeChannelHost::OnViewerExchangeResult(const ExchangeResult& result) {
    if (!result.IsSuccess()) {
        Log(LogLevel::Warn, "viewer exchange 실패: %s", result.error.c_str());
        if (result.versionGate) parts_.core.NoteUpdate(beBaseUrl_, result);
        return EndViewer("exchangeFailed", {{"detail", result.error}});
    }
    const std::string payload = BuildLaunchPayloadJson(result.rawReply);
    if (payload.empty()) {
        Log(LogLevel::Warn, "viewer launch payload 조립 실패");
        return EndViewer("exchangeFailed");
    }
    parts_.page.SetExpectedOrigin(expectedOrigin_);
    parts_.page.ExecuteScript(
        BuildLaunchInjectionScript(payload, NormalizeOrigin(expectedOrigin_)),
        [this, result](bool hasRun) { hasRun ? OnLaunchInjected(result) : EndViewer("originMismatch"); });
}

void SchemeChannelHost::OnLaunchInjected(const ExchangeResult& session) {
    parts_.files.Start(session, generation_);
    SendGuestInfo(session.rawReply);
    channel_.Invoke("onViewerEvent", rcjson::Object{{"gen", generation_}, {"result", "injected"}});
}

void SchemeChannelHost::SendGuestInfo(const std::string& reply) {
    rcjson::Value value;
    rcjson::Parse(reply, value);
    const rcjson::Value* guest = value.Find("guest");
    if (!guest || !guest->IsObject()) return;

    rcjson::Object info{{"gen", generation_}};
    for (const char* key : {"label", "inviteUrl", "connectCode"}) {
        const std::string text = guest->GetString(key);
        if (!text.empty()) info[key] = text;
    }
    const rcjson::Value* joined = guest->Find("joined");
    if (joined && joined->IsBool()) info["joined"] = *joined;
    const int64_t expiresIn = guest->GetInt("expiresIn");
    if (expiresIn > 0) info["expiresIn"] = expiresIn;
    channel_.Invoke("onGuestInfo", std::move(info));
}

void SchemeChannelHost::EndViewer(const std::string& result, rcjson::Object event) {
    CloseViewer();
    event["gen"] = generation_;
    event["result"] = result;
    channel_.Invoke("onViewerEvent", std::move(event));
}

// What was still to come for the page or of it never arrives: neither a session nor an answer.
void SchemeChannelHost::CloseViewer() {
    silentEnd_.Stop();
    parts_.backend.Cancel();
    parts_.files.Stop();
    parts_.page.Detach();
    delete fileDialog_;
}

}  // namespace rc
