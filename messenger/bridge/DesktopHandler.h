// What pages ask of the user's desktop beyond their own windows: to draw attention when a colleague pokes the
// user, and to show an address in the browser. The bridge owns it. UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"
#include "messenger/windows/PokeBanner.h"
#include "messenger/windows/PokeVoice.h"

class CDesktopHandler final : public ICommandHandler {
public:
    // Named like their actions. Each is answered, and never refused: "ok" or "success" tells how it went.
    void windowShake(const JsRequestContext& context, const Json::Value& request);
    void pokeBanner(const JsRequestContext& context, const Json::Value& request);
    void openExternalUrl(const JsRequestContext& context, const Json::Value& request);

private:
    void OnReset() override;
    void StopVoice(const JsRequestContext& context);
    void ReplaceBannerText(const JsRequestContext& context, const Json::Value& request);
    void AnswerOk(const JsRequestContext& context, bool isOk, const QString& reason) const;

    CPokeBanner banner_;
    CPokeVoice voice_;
};
