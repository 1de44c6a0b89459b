#include "messenger/windows/CaptureHandler.h"

#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>
#include <QThreadPool>
#include <array>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Clock.h"

using namespace std::chrono_literals;

namespace {

// The page takes back what it has shown for the click.
constexpr auto kPreparation = 50ms;

constexpr int64_t kLargestFile = 64 << 20;

// The page chooses the id, and a log line must stay one.
QString LogSafeRequestId(const Json::Value& request) {
    const QByteArray id = QByteArray::fromStdString(JsonGetString(request, "requestId")).left(8);
    QString safe;
    for (const char c : id)
        safe += std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_' ? c : '?';
    return safe.isEmpty() ? "-" : safe;
}

Json::Value WithRequestId(Json::Value answer, const Json::Value& request) {
    if (request.isMember("requestId")) answer["requestId"] = request["requestId"];
    return answer;
}

// On a worker. The file's size; 0 when it couldn't be written, and then there is none.
int64_t WriteCapturePng(const QString& path, const QImage& shot) {
    if (shot.save(path, "PNG")) return QFileInfo(path).size();
    QFile::remove(path);
    return 0;
}

}  // namespace

CCaptureHandler::CCaptureHandler(CPopupWindowPool& popups, Camera takePictures)
    : popups_(popups), takePictures_(std::move(takePictures)) {
    CaptureStore::Instance().SetOwnerGoneCallback(
        [this](WindowId window, CaptureStore::OwnerGone reason) { OnOwnerWindowGone(window, reason); });
    CBurnCaptureGuard::Instance().SetProtectionStartedCallback([this] {
        if (active_) Cancel("burn", Refocus::Yes);
    });
}

CCaptureHandler::~CCaptureHandler() {
    CaptureStore::Instance().SetOwnerGoneCallback({});
    CBurnCaptureGuard::Instance().SetProtectionStartedCallback({});
}

const char* CCaptureHandler::CapturePhaseName(CapturePhase phase) {
    return std::array{"preparing", "selecting", "saving"}.at(static_cast<size_t>(phase));
}

void CCaptureHandler::captureArea(const JsRequestContext& context, const Json::Value& request) {
    DebugLog(QString("[Capture] captureArea recv req=%1 from=%2")
                 .arg(LogSafeRequestId(request), DescribeRequestWindow(context.sourceWindow)));
    if (const std::optional<Refusal> refusal = FindRefusal(context, request)) {
        DebugLog(QString("[Capture] end outcome=fail:%1 req=%2 phase=none")
                     .arg(refusal->reason, LogSafeRequestId(request)));
        Json::Value answer = ErrorAnswer(-1, refusal->message);
        answer["reason"] = refusal->reason;
        bridge_->ResolveToSource(context, WithRequestId(answer, request));
        return;
    }
    active_ = CaptureRequest{
        .number = ++lastNumber_, .context = context, .arguments = request, .account = GetCurrentUserId()};
    startTimer_.StartOnce(kPreparation);
}

std::optional<CCaptureHandler::Refusal> CCaptureHandler::FindRefusal(const JsRequestContext& context,
                                                                     const Json::Value& request) const {
    if (IsShellCapabilityDisabled("capture.area"))
        return Refusal{"unsupported", "capture.area is not available in this build"};
    if (!IsCaptureWindowAllowed(context.sourceWindow))
        return Refusal{"unsupported", "capture is not available in this window"};
    if (active_) {
        DebugLog(QString("[Capture] busy req=%1 active=%2 phase=%3")
                     .arg(LogSafeRequestId(request), LogSafeRequestId(active_->arguments),
                          CapturePhaseName(active_->phase)));
        return Refusal{"busy", "another capture is in progress"};
    }
    if (GetAppExitingFlag()) return Refusal{"failed", "app is shutting down"};
    if (bridge_->IsFeatureDisabled("SCREEN_CAPTURE"))
        return Refusal{"blocked_policy", "screen capture is disabled for this account"};
    return std::nullopt;
}

// The main window, and rooms.
bool CCaptureHandler::IsCaptureWindowAllowed(WindowId window) const {
    if (window == kMainWindow) return true;
    const CChildFrame* popup = popups_.FindByHwnd(window);
    return popup && !popup->IsSuspended() &&
           popup->GetPageName().compare("chat.html", Qt::CaseInsensitive) == 0;
}

QString CCaptureHandler::DescribeRequestWindow(WindowId window) const {
    if (window == kMainWindow) return "main";
    const CChildFrame* popup = popups_.FindByHwnd(window);
    return popup ? popup->GetPageName() : "unknown";
}

void CCaptureHandler::cancelCaptureArea(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& id = JsonGetMember(request, "requestId");
    const bool isActive = active_ && id.isString() && id == JsonGetMember(active_->arguments, "requestId") &&
                          context.sourceWindow == active_->context.sourceWindow;
    if (isActive) Cancel("request", Refocus::Yes);
    Json::Value answer = SuccessAnswer();
    answer["wasActive"] = isActive;
    bridge_->ResolveToSource(context, answer);
}

void CCaptureHandler::releaseCaptureTemp(const JsRequestContext& context, const Json::Value& request) {
    CaptureStore::Instance().Release(JsonGetCString(request, "captureId"), context.sourceWindow);
    bridge_->ResolveToSource(context, SuccessAnswer());
}

void CCaptureHandler::OnReset() {
    if (active_) Cancel("account", Refocus::No, Reply::No);
    CaptureStore::Instance().ReleaseAll();
}

void CCaptureHandler::OnOwnerWindowGone(WindowId window, CaptureStore::OwnerGone reason) {
    if (!active_ || active_->context.sourceWindow != window) return;
    Cancel("window", Refocus::No, reason == CaptureStore::OwnerGone::Hidden ? Reply::Yes : Reply::No);
}

void CCaptureHandler::TakePictures() {
    active_->startMs = TickMs();
    // What disappears now is still in the pictures.
    if (CBurnCaptureGuard::Instance().IsActive()) active_->covered = CCaptureOverlay::FindOwnWindows();
    takePictures_(anchor_.GetTarget(), [this, number = active_->number](const auto& pictures) {
        if (active_ && active_->number == number) return ShowOverlay(pictures);
        DebugLog("[Capture] stale completion dropped stage=snapshot");
    });
}

void CCaptureHandler::ShowOverlay(const std::optional<ScreenPictures>& pictures) {
    if (!pictures) return Fail("the desktop does not allow pictures of the screen", "blocked_desktop");
    // The desktop may have taken a second, in which a window was moved or closed.
    if (active_->covered) *active_->covered += CCaptureOverlay::FindOwnWindows();
    const bool isShown =
        overlay_.Show(*pictures, active_->covered.value_or(QRegion()),
                      [this](CCaptureOverlay::End end, const QImage& shot) { OnOverlayEnd(end, shot); });
    if (!isShown) {
        DebugLog("[Capture] snapshot failed");
        return Fail("screen snapshot failed");
    }
    active_->phase = CapturePhase::Selecting;
    DebugLog(QString("[Capture] overlay shown monitors=%1 ms=%2 burnExcluded=%3")
                 .arg(overlay_.CountMonitors())
                 .arg(TickMs() - active_->startMs)
                 .arg(active_->covered.has_value()));
}

void CCaptureHandler::OnOverlayEnd(CCaptureOverlay::End end, const QImage& shot) {
    switch (end) {
        case CCaptureOverlay::End::Selected:
            return shot.isNull() ? Fail("crop failed") : SaveShot(shot);
        case CCaptureOverlay::End::Cancelled:
        case CCaptureOverlay::End::DisplayChanged:
            return Cancel("user", Refocus::Yes);
        case CCaptureOverlay::End::Deactivated:
            return Cancel("user", Refocus::No);
        case CCaptureOverlay::End::TimedOut:
            return Cancel("timeout", Refocus::Yes);
    }
}

void CCaptureHandler::SaveShot(const QImage& shot) {
    active_->phase = CapturePhase::Saving;
    const QString id = CaptureStore::NewId();
    const QString path = CaptureStore::PathForId(id);
    if (path.isEmpty()) return Fail("save failed");
    QThreadPool::globalInstance()->start(
        [this, handler = anchor_.GetTarget(), number = active_->number, id, path, shot] {
            const SavedShot saved{id, shot.size(), shot.devicePixelRatio(), WriteCapturePng(path, shot)};
            PostToUi(handler, [this, number, saved] { OnSaveDone(number, saved); });
        });
}

void CCaptureHandler::OnSaveDone(int number, const SavedShot& saved) {
    auto discard = qScopeGuard([&] { CaptureStore::Instance().Discard(saved.id); });
    if (!active_ || active_->number != number)
        return DebugLog("[Capture] stale completion dropped stage=save");
    if (active_->account != GetCurrentUserId()) return Cancel("account", Refocus::No, Reply::No);
    if (saved.fileSize == 0) return Fail("save failed");
    if (active_->account.isEmpty()) return Fail("no login session");
    if (saved.fileSize > kLargestFile) {
        DebugLog(QString("[Capture] save too large bytes=%1 limit=%2").arg(saved.fileSize).arg(kLargestFile));
        return Fail("capture too large");
    }
    if (!CaptureStore::Instance().Add(saved.id, active_->context.sourceWindow, active_->account))
        return Fail("save failed");
    discard.dismiss();

    Json::Value result = SuccessAnswer();
    result["canceled"] = false;
    Json::Value& capture = result["capture"];
    capture["captureId"] = saved.id.toStdString();
    capture["previewUrl"] = CaptureStore::PreviewUrl(saved.id).toStdString();
    capture["mimeType"] = "image/png";
    capture["fileSize"] = Json::Int64(saved.fileSize);
    capture["width"] = saved.size.width();
    capture["height"] = saved.size.height();
    capture["scale"] = saved.scale;
    EndRequest(QString("success cap=%1 px=%2x%3 bytes=%4")
                   .arg(CaptureStore::ShortId(saved.id))
                   .arg(saved.size.width())
                   .arg(saved.size.height())
                   .arg(saved.fileSize),
               result, Refocus::Yes);
}

void CCaptureHandler::Cancel(const char* reason, Refocus refocus, Reply reply) {
    Json::Value result = SuccessAnswer();
    result["canceled"] = true;
    result["cancelReason"] = reason;
    EndRequest(QString("cancel:") + reason, result, refocus, reply);
}

void CCaptureHandler::Fail(const char* message, const char* reason) {
    Json::Value result = ErrorAnswer(-1, message);
    result["reason"] = reason;
    EndRequest(QString("fail:%1 (%2)").arg(reason, message), result, Refocus::Yes);
}

// Free for the next one before the page hears of it.
void CCaptureHandler::EndRequest(const QString& outcome, const Json::Value& result, Refocus refocus,
                                 Reply reply) {
    const CaptureRequest request = *std::exchange(active_, std::nullopt);
    startTimer_.Stop();
    overlay_.Close();
    DebugLog(QString("[Capture] end outcome=%1 req=%2 phase=%3%4")
                 .arg(outcome, LogSafeRequestId(request.arguments), CapturePhaseName(request.phase),
                      reply == Reply::No ? " reply=omitted" : ""));
    if (reply == Reply::Yes)
        bridge_->ResolveToSource(request.context, WithRequestId(result, request.arguments));
    if (refocus == Refocus::Yes) RefocusRequestWindow(request.context.sourceWindow);
}

void CCaptureHandler::RefocusRequestWindow(WindowId window) const {
    if (window == kMainWindow) {
        IMainWindow* mainWindow = bridge_->GetMainWindow();
        if (mainWindow && mainWindow->IsOnScreen()) mainWindow->ShowAndActivateWindow();
        return;
    }
    CChildFrame* popup = popups_.FindByHwnd(window);
    if (popup && popup->isVisible() && !popup->isMinimized()) popup->ShowAndActivateWindow();
}
