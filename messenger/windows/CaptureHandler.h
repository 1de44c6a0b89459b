// What pages ask for to take a picture of the screen: the user picks a part of it, and the page gets a URL
// that shows it. The whole program takes one picture at a time. The bridge owns it. UI thread.
//
// "captureArea" is answered as a success in any case: pages tell the outcomes apart by "errorCode" and
// "canceled". Their "requestId" comes back as it was.
#pragma once

#include <QImage>
#include <optional>

#include "messenger/page/ICommandHandler.h"
#include "messenger/windows/CaptureOverlay.h"
#include "messenger/windows/CaptureStore.h"
#include "platform/ScreenPicture.h"
#include "platform/Timer.h"

class CPopupWindowPool;

class CCaptureHandler final : public ICommandHandler {
public:
    // The popups outlive it.
    using Camera = std::function<void(UiAnchor::Target, OnScreenPictures)>;
    explicit CCaptureHandler(CPopupWindowPool& popups, Camera takePictures = TakeScreenPictures);
    ~CCaptureHandler() override;

    // Named like their actions.
    void captureArea(const JsRequestContext& context, const Json::Value& request);
    void cancelCaptureArea(const JsRequestContext& context, const Json::Value& request);
    void releaseCaptureTemp(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    enum class CapturePhase { Preparing, Selecting, Saving };
    static const char* CapturePhaseName(CapturePhase phase);  // for the log
    struct CaptureRequest {
        int number = 0;  // tells its pictures and its file from those that come too late
        JsRequestContext context = {};
        Json::Value arguments = {};
        QString account = {};
        CapturePhase phase = CapturePhase::Preparing;
        int64_t startMs = 0;
        std::optional<QRegion> covered = {};  // while a message is there that disappears
    };
    struct Refusal {
        const char* reason;
        const char* message;
    };
    struct SavedShot {
        QString id;
        QSize size;
        double scale;
        int64_t fileSize;  // 0 when it couldn't be written
    };
    enum class Refocus { No, Yes };
    enum class Reply { No, Yes };

    std::optional<Refusal> FindRefusal(const JsRequestContext& context, const Json::Value& request) const;
    bool IsCaptureWindowAllowed(WindowId window) const;
    QString DescribeRequestWindow(WindowId window) const;

    void TakePictures();
    void ShowOverlay(const std::optional<ScreenPictures>& pictures);
    void OnOverlayEnd(CCaptureOverlay::End end, const QImage& shot);
    void SaveShot(const QImage& shot);
    void OnSaveDone(int number, const SavedShot& saved);

    void OnOwnerWindowGone(WindowId window, CaptureStore::OwnerGone reason);
    void Cancel(const char* reason, Refocus refocus, Reply reply = Reply::Yes);
    void Fail(const char* message, const char* reason = "failed");
    void EndRequest(const QString& outcome, const Json::Value& result, Refocus refocus,
                    Reply reply = Reply::Yes);
    void RefocusRequestWindow(WindowId window) const;

    CPopupWindowPool& popups_;
    const Camera takePictures_;
    CCaptureOverlay overlay_;
    std::optional<CaptureRequest> active_;
    int lastNumber_ = 0;
    Timer startTimer_{[this] { TakePictures(); }};
    UiAnchor anchor_;
};
