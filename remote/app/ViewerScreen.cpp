#include "remote/app/ViewerScreen.h"

#include <QVBoxLayout>
#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/ErrorScaffold.h"
#include "remote/app/ViewerBand.h"
#include "remote/app/Widgets.h"
#include "remote/app/core/FileLog.h"

namespace rc {

namespace {

struct Failure {
    ErrorText text;
    bool canRetry;  // else the launch's ticket is spent
};

Failure Describe(ViewerEventKind kind, const QString& detail) {
    constexpr char kNoPage[] = "뷰어 페이지를 열 수 없음";
    switch (kind) {
        case ViewerEventKind::NoNonce:
            return {{"key-off", "접속 티켓 없음",
                     "1회용 접속 티켓이 없거나 이미 사용됐습니다.\n메신저에서 원격제어를 다시 시작하세요."},
                    false};
        case ViewerEventKind::OriginMismatch:
            return {{"shield-off", "뷰어 페이지 출처 불일치",
                     "로드된 페이지가 기대한 뷰어 서버가 아닙니다.\n접속 정보는 전달되지 않았습니다."},
                    true};
        case ViewerEventKind::ExchangeFailed:
            return {{"link-off", "세션 연결 실패",
                     "접속 티켓 교환에 실패했습니다(만료·이미 사용·서버 거부).\n"
                     "메신저에서 원격제어를 다시 시작하세요.",
                     detail},
                    false};
        case ViewerEventKind::HttpError:
            return {{"cloud-off", kNoPage, "뷰어 서버가 오류를 반환했습니다.", detail}, true};
        default:
            return {{"wifi-off", kNoPage, "뷰어 서버에 연결할 수 없습니다. (네트워크/TLS 확인)", detail},
                    true};
    }
}

bool IsPageFailure(ViewerEventKind kind) {
    return kind == ViewerEventKind::HttpError || kind == ViewerEventKind::ResourceError;
}

}  // namespace

ViewerScreen::ViewerScreen(RemoteCore& core, SchemeChannel& scheme, int64_t gen, RemoteServer server,
                           Actions actions)
    : core_(core),
      scheme_(scheme),
      gen_(gen),
      server_(std::move(server)),
      actions_(std::move(actions)),
      live_(new QWidget) {
    auto* rows = new QVBoxLayout(live_);
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(new GuestInviteBanner(scheme_));
    rows->addWidget(new ViewerFileToolbar(scheme_));
    rows->addWidget(MakeCentredText("뷰어 로드 중…", "detail"), 1);
    Fill(*this, live_);

    core_.status.Listen(this, [this] { OnCoreState(); });
    scheme_.viewerEvent.Listen(this, [this] { OnViewerEvent(); });
    scheme_.guest.Listen(this, [this] { SyncInset(); });
    scheme_.fileBus.ask.Listen(this, [this] { SyncInset(); });
    SyncInset();
    Attach();
}

void ViewerScreen::Attach() {
    failure_.reset();
    Refresh();
    if (server_.viewerPageUrl.empty()) {
        Log(Logger::Viewer, LogLevel::Warn,
            "뷰어 placeholder 로드 — SPA 미설정이라 이 세션은 화면이 오지 않는다 "
            "(QZ_REMOTE_VIEWER_URL 을 빈 값으로 명시한 빌드)");
    } else {
        Log(Logger::Viewer, LogLevel::Info, "뷰어 페이지 로드 (native WebView)");
    }
    const auto onAnswer = [this](ViewerAttachResult result) {
        if (result == ViewerAttachResult::ChannelError) Fail(ViewerEventKind::ResourceError, "attach 실패");
        if (const auto tell = std::exchange(actions_.onAttached, {})) tell();
    };
    scheme_.AttachViewer(gen_, server_, WhileAlive(anchor_.GetTarget(), onAnswer));
}

void ViewerScreen::OnViewerEvent() {
    const ViewerNativeEvent event = scheme_.viewerEvent.Get();
    if (event.gen != gen_) return;
    switch (event.kind) {
        case ViewerEventKind::LocalEnded:
        case ViewerEventKind::PeerEnded:
        case ViewerEventKind::ConnectionLost:
        case ViewerEventKind::HostPermissionDenied:
            ended_ = event.kind;
            Refresh();
            return actions_.onEnded(ToString(event.kind));
        case ViewerEventKind::Injected:
            return;
        case ViewerEventKind::NoNonce:
            return Fail(event.kind);
        case ViewerEventKind::OriginMismatch:
            Log(Logger::Viewer, LogLevel::Warn, "bootstrap 주입 거부 — origin 불일치");
            return Fail(event.kind);
        case ViewerEventKind::ExchangeFailed:
            Log(Logger::Viewer, LogLevel::Warn, "세션 교환 실패 — nonce 소각됨, 재요청 필요");
            return Fail(event.kind, event.detail);
        case ViewerEventKind::HttpError:
            return Fail(event.kind, "HTTP " + QString::number(event.code));
        case ViewerEventKind::ResourceError:
            return Fail(event.kind, "WebView 오류 " + QString::number(event.code));
    }
}

void ViewerScreen::OnCoreState() {
    if (!core_.status.Get().updateAvailable) return;
    update_ = core_.status.Get();
    Refresh();
}

void ViewerScreen::Install() {
    core_.OpenGuestUpdate(WhileAlive(anchor_.GetTarget(), [this](bool isUnderWay) {
        if (isUnderWay) return;
        update_->detail = "새 버전 설치를 시작하지 못했어요. 관리자에게 알려 주세요.";
        Refresh();
    }));
}

void ViewerScreen::Fail(ViewerEventKind kind, const QString& detail) {
    if (IsPageFailure(kind)) {
        Log(Logger::Viewer, LogLevel::Warn, "뷰어 페이지 로드 실패: " + detail.toStdString());
        // Without its ticket, loading the page again would be of no use.
        if (failure_ && !IsPageFailure(*failure_)) return;
    }
    failure_ = kind;
    failureDetail_ = detail;
    Refresh();
}

void ViewerScreen::Refresh() {
    Replace(error_, MakeErrorPage(), *layout());
    live_->setHidden(error_ != nullptr);
}

QWidget* ViewerScreen::MakeErrorPage() {
    if (ended_) {
        return MakeErrorScaffold({"link-off", "원격지원 종료", DescribeSessionEnd(ToString(*ended_))},
                                 {.onClose = actions_.onClose});
    }
    if (!failure_) return nullptr;
    ErrorActions actions;
    if (update_ && *failure_ == ViewerEventKind::ExchangeFailed) {
        if (update_->updateDownload && !update_->updateLaunched) actions.onInstall = [this] { Install(); };
        return MakeErrorScaffold({"update", "새 버전이 필요해요", update_->GetMessage()}, std::move(actions));
    }
    const Failure failure = Describe(*failure_, failureDetail_);
    if (failure.canRetry) actions.onRetry = [this] { Attach(); };
    return MakeErrorScaffold(failure.text, std::move(actions));
}

// The page begins below the band.
void ViewerScreen::SyncInset() {
    const int guest = scheme_.guest.Get() ? GuestInviteBanner::kHeight : 0;
    const int files =
        scheme_.fileBus.ask.Get() ? ViewerFileToolbar::kQuestionHeight : ViewerFileToolbar::kHeight;
    scheme_.SetViewerInset(guest + files);
}

}  // namespace rc
