#include "remote/app/RootView.h"

#include <QApplication>
#include <QEvent>
#include <QPointer>
#include <QScreen>
#include <utility>

#include "platform/DesktopPortal.h"
#include "platform/SpareMemory.h"
#include "platform/WhileAlive.h"
#include "remote/app/ErrorScaffold.h"
#include "remote/app/HostScreen.h"
#include "remote/app/LaunchScreens.h"
#include "remote/app/OwnDeviceScreen.h"
#include "remote/app/ViewerScreen.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

using Round = ShareSourcePickerScreen::Round;

constexpr char kTitle[] = "QZ Remote";
constexpr char kStandbyTitle[] = "QZ Remote — 내 기기 대기";
constexpr std::chrono::seconds kRestAfter(15);  // who has closed the window may want it back at once

}  // namespace

RootView::RootView(MethodChannels& channels, QWidget& window, std::string builtInServer,
                   OwnDeviceParts ownDeviceParts)
    : window_(window),
      builtInServer_(std::move(builtInServer)),
      ownDeviceParts_(std::move(ownDeviceParts)),
      core_(channels.core.GetAppEnd()),
      scheme_(channels.scheme.GetAppEnd()),
      sources_(channels.core.GetAppEnd()),
      tray_(channels.tray.GetAppEnd()),
      placement_(window) {
    Fill(window_, &stage_);
    window_.installEventFilter(this);

    // Not every desktop brings a window back whose monitor is gone, and this PC may still be shown.
    const auto bringCardBack = [this] {
        if (hasCard_) placement_.TakeCard(window_.size());
    };
    connect(qApp, &QGuiApplication::screenRemoved, this, bringCardBack, Qt::QueuedConnection);

    if (UsesPortal()) hastyPresses_.emplace(core_);
    core_.status.Listen(this, [this] { OnCoreState(); });
    core_.fileBus.ask.Listen(this, [this] { FitCard(); });
    core_.fileBus.current.Listen(this, [this] { FitCard(); });
    tray_.Attach([this](const std::string& action) { OnTrayAction(action); });
    scheme_.Attach(
        [this](const LaunchSignal& launch) { Route(launch); },
        [this](const std::optional<LaunchSignal>& launch) { launch ? Route(*launch) : OpenHome(); });
}

// ---- Launches

void RootView::Route(const LaunchSignal& launch) {
    closeTimer_.Stop();
    keepAwake_.reset();  // the runner has ended the session
    if (const auto* mode = std::get_if<LaunchModeSignal>(&launch)) return Follow(*mode);
    Log(Logger::App, LogLevel::Warn, "런치 불가: " + ToString(launch));
    if (mode_ == TrayMode::OwnDevice) return;  // any web page could put this PC out of its user's reach
    ShowError(new LaunchErrorScreen(std::get<LaunchErrorSignal>(launch).error));
}

void RootView::Follow(const LaunchModeSignal& launch) {
    if (launch.mode == LaunchMode::Own) {
        Log(Logger::App, LogLevel::Info, "메신저 대기 링크 — 내 기기 대기로");
        StandBy();
        if (ownDevice_) ownDevice_->StandbyFromMessenger(launch.server, launch.code);
        return;
    }
    if (!AdmitServer(launch.server)) return;
    if (launch.mode == LaunchMode::Guest && launch.code.empty() && mode_ == TrayMode::Guest) {
        Log(Logger::App, LogLevel::Info, "guest 재런치 무시 — 접수 화면 유지");
        return placement_.Take(WindowMode::Page);
    }
    sources_.selection.approved.clear();
    if (launch.mode == LaunchMode::Viewer) return ShowViewer(launch.gen);
    if (launch.mode == LaunchMode::Guest)
        return ShowGuest({.server = server_.beBaseUrl, .code = launch.code});
    LeaveStandby();  // which may end a session
    core_.Start(server_, RemoteCore::HoldForSource::Yes);
    // The desktop asks the same, and above this question nobody would see it.
    UsesPortal() ? ShowHostCard() : ShowPicker(Round::First);
}

bool RootView::AdmitServer(const std::string& address) {
    const std::optional<RemoteServer> server = RemoteServer::Resolve(address, builtInServer_);
    if (!server) {
        Log(Logger::App, LogLevel::Warn, "발급 서버 거부: " + address);
        const bool isAddress = !RemoteServer::NormalizeOrigin(address).empty();
        Route(LaunchErrorSignal{isAddress ? LaunchError::UntrustedServer : LaunchError::InvalidServer});
        return false;
    }
    if (server->origin.empty()) {
        ShowError(
            MakeErrorScaffold({"link-off", "연결할 서버가 정해져 있지 않아요", "관리자에게 알려 주세요."}));
        return false;
    }
    server_ = *server;
    if (server_.allowSelfSigned) {
        Log(Logger::App, LogLevel::Info, "발급 서버 = " + server_.origin + " (메신저 신뢰 목록)");
    }
    return true;
}

// ---- Screens

void RootView::OpenHome() {
    hasShownWindow_ = ownDeviceParts_.startsInTray;
    const QPointer<QWidget> blank = new QWidget;
    Show(TrayMode::None, blank, kTitle, WindowMode::Page);
    ownDeviceParts_.wantsStandby(WhileAlive(anchor_.GetTarget(), [this, blank](bool wants) {
        if (stage_.GetScreen() != blank) return;  // a link has come meanwhile
        const bool isUnseen = ownDeviceParts_.startsInTray && !window_.isVisible();
        if (isUnseen && (!wants || UsesPortal())) return QCoreApplication::quit();
        wants ? StandBy() : ShowChooser();
        if (isUnseen) HideInTray();
    }));
}

void RootView::ShowChooser() {
    const auto standBy = [this] {
        if (AdmitServer("")) StandBy();
    };
    Show(TrayMode::Chooser, new LaunchChooserScreen(standBy, [this] { AskForHelp(); }), kTitle,
         WindowMode::Page);
}

void RootView::AskForHelp() {
    if (AdmitServer("")) ShowGuest({.server = server_.beBaseUrl});
}

void RootView::ShowGuest(GuestStart start) {
    Show(TrayMode::Guest, new GuestScreen(core_, std::move(start), [this] { closeTimer_.Stop(); }),
         "QZ Remote — 원격지원", WindowMode::Page);
}

void RootView::ShowViewer(int64_t generation) {
    ViewerScreen::Actions actions{.onAttached = [this] { ShowWindowOnce(); },
                                  .onEnded = [this](const QString& detail) { ScheduleClose(detail); },
                                  .onClose = [this] { CloseApp(); }};
    Show(TrayMode::None, new ViewerScreen(core_, scheme_, generation, server_, std::move(actions)),
         "QZ Remote — 뷰어", WindowMode::Viewer);
}

void RootView::ShowError(QWidget* page) {
    Show(TrayMode::None, page, kTitle, WindowMode::Viewer);
    ShowWindowOnce();
}

void RootView::Show(TrayMode mode, QWidget* screen, const QString& title, WindowMode windowMode) {
    mode_ = mode;
    isResting_ = false;
    cardHeight_ = 0;
    if (mode != TrayMode::OwnDevice) LeaveStandby();
    stage_.Show(screen);
    window_.setWindowTitle(title);
    hasCard_ = windowMode == WindowMode::Card;
    hasCard_ ? FitCard() : placement_.Take(windowMode);
    if (windowMode != WindowMode::Viewer) ShowWindowOnce();
    SyncTray();
}

void RootView::ShowWindowOnce() {
    if (!std::exchange(hasShownWindow_, true)) window_.show();
}

// ---- The card

void RootView::FitCard() {
    if (!hasCard_) return;
    const QSize size = GetCardFloor().expandedTo({0, cardHeight_});
    if (size == window_.size()) return;  // the user may be dragging it
    placement_.TakeCard(size);
    sources_.KeepCardOffSharedWindow();
}

QSize RootView::GetCardFloor() const {
    if (core_.status.Get().IsPermissionError()) return {460, 96};
    if (core_.fileBus.ask.Get()) return {400, 168};
    return core_.fileBus.current.Get() ? QSize(360, 132) : QSize(340, 96);
}

void RootView::OnCardHeight(int height) {
    cardHeight_ = height;
    FitCard();
}

// ---- This PC being shown

void RootView::ShowPicker(Round round) {
    const bool isFirst = round == Round::First;
    Show(TrayMode::Share,
         new ShareSourcePickerScreen(core_, sources_, round,
                                     {.onConfirmed = [this] { OnSourceConfirmed(); },
                                      .onCancelled = [this, round] { OnPickerCancelled(round); }}),
         isFirst ? "QZ Remote — 공유할 대상 선택" : "QZ Remote — 공유 중 · 대상 변경", WindowMode::Picker);
}

void RootView::OnSourceConfirmed() {
    if (!sources_.selection.keepAwake) {
        keepAwake_.reset();
    } else if (!keepAwake_) {
        keepAwake_.emplace("이 PC의 화면을 공유하고 있어요");
    }
    ShowHostCard();
}

void RootView::OnPickerCancelled(Round round) {
    if (round == Round::Change) {
        Log(Logger::App, LogLevel::Info, "대상 변경 취소 — 지금 대상 유지");
        return ShowHostCard();
    }
    Log(Logger::App, LogLevel::Info, "공유 대상 선택 취소 — 공유 없이 종료");
    CloseApp();  // which ends the session
}

void RootView::ShowHostCard() {
    Show(TrayMode::Share,
         new HostScreen(core_, {.onClose = [this] { CloseApp(); },
                                .onContentHeight = [this](int height) { OnCardHeight(height); },
                                .onChangeSource = [this] { ShowPicker(Round::Change); }}),
         "QZ Remote — 호스트", WindowMode::Card);
}

void RootView::OnCoreState() {
    SyncTray();
    const CoreStatus& status = core_.status.Get();
    if (status.ownDevice || mode_ == TrayMode::OwnDevice) return FitCard();  // its controller looks after it
    if (mode_ != TrayMode::Guest && mode_ != TrayMode::Share) return;

    if (!status.HasEnded()) return closeTimer_.Stop();
    keepAwake_.reset();
    if (mode_ == TrayMode::Share && !hasCard_) ShowHostCard();  // it tells why
    if (status.IsPermissionError()) return FitCard();
    if (mode_ == TrayMode::Share) return ScheduleClose(status.detail);
    // A guest first reads what he can do next, and decides himself about an update.
    if (!status.updateAvailable) return ScheduleClose("");
    closeTimer_.Stop();
    if (status.updateLaunched) ScheduleClose("localEnded");
}

// ---- The user's own other devices

void RootView::StandBy() {
    if (ownDevice_) return;  // it is on the screen
    if (UsesPortal()) {
        return Show(TrayMode::Chooser, MakeOwnDeviceRefusal([this] { AskForHelp(); }), kStandbyTitle,
                    WindowMode::Page);
    }
    ownDevice_ = ownDeviceParts_.makeController(core_);
    ownDevice_->state.Listen(this, [this] { OnOwnDeviceState(); });
    ownDevice_->autoStart.Listen(this, [this] { SyncTray(); });
    ownDevice_->pairQuestion.Listen(this, [this] {
        const bool canBeSeen = window_.isVisible();  // who has closed it meanwhile doesn't want that
        if (ownDevice_->pairQuestion.Get() && !canBeSeen) RefusePairing();
    });
    ownDevice_->Start();
    ShowStandby();
}

void RootView::ShowStandby() {
    Show(TrayMode::OwnDevice, MakeStandbyScreen(), kStandbyTitle, WindowMode::Page);
    restTimer_.StartOnce(kRestAfter);  // after a session, the window may go back into the tray
}

QWidget* RootView::MakeStandbyScreen() {
    return new OwnDeviceScreen(core_, *ownDevice_, [this] { AskForHelp(); });
}

void RootView::LeaveStandby() {
    if (!ownDevice_) return;
    ownDevice_->state.Ignore(this);
    ownDevice_->autoStart.Ignore(this);
    ownDevice_->pairQuestion.Ignore(this);
    if (ownDevice_->state.Get().HasSession()) core_.Stop();  // nothing would show it any more
    IOwnDeviceController* one = leaving_.emplace_back(std::move(ownDevice_)).get();
    one->Dispose([this, one] {
        std::erase_if(leaving_, [one](const auto& leaving) { return leaving.get() == one; });
        if (leaving_.empty() && onEnded_) onEnded_();
    });
}

void RootView::RefusePairing() {
    ownDevice_->AnswerPairQuestion(IOwnDeviceController::PairAnswer::Cancel);
}

void RootView::OnOwnDeviceState() {
    SyncTray();
    const OwnDeviceState& state = ownDevice_->state.Get();
    if (mode_ != TrayMode::OwnDevice || state.HasSession() == hasCard_) return;
    if (!state.HasSession()) return ShowStandby();
    Show(TrayMode::OwnDevice,
         new HostScreen(core_,
                        {.onClose = [this] { ownDevice_->Disconnect(); },
                         .onContentHeight = [this](int height) { OnCardHeight(height); }},
                        state.viewerLabel),
         "QZ Remote — 내 기기 원격 연결 중", WindowMode::Card);
}

// ---- Tray and end

void RootView::SyncTray() {
    const AutoStartStatus autoStart = ownDevice_ ? ownDevice_->autoStart.Get() : AutoStartStatus();
    const OwnDeviceState state = ownDevice_ ? ownDevice_->state.Get() : OwnDeviceState();
    tray_.Update(TrayStateFor(mode_, autoStart, core_.status.Get(), state));
}

void RootView::OnTrayAction(const std::string& action) {
    if (action == "toggleAutoStart" && ownDevice_) {
        ownDevice_->SetAutoStart(!ownDevice_->autoStart.Get().enabled);
    }
    if (action != "disconnect") return;
    Log(Logger::Tray, LogLevel::Info, "트레이 [원격 끊기]");
    const bool isAsked = core_.status.Get().state == CoreState::AwaitingApproval;
    if (ownDevice_ && ownDevice_->state.Get().HasSession()) {
        ownDevice_->Disconnect();
    } else if (isAsked && mode_ == TrayMode::Guest) {
        core_.DeclineGuest();
    } else {
        core_.Stop();
    }
}

void RootView::End(std::function<void()> onEnded) {
    onEnded_ = std::move(onEnded);
    window_.hide();
    stage_.Show(new QWidget);  // a screen could still begin something, and its dialogs be seen
    closeTimer_.Stop();
    mode_ = TrayMode::None;
    SyncTray();
    LeaveStandby();
    core_.Stop();
    if (leaving_.empty()) onEnded_();
}

bool RootView::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::Show && std::exchange(isResting_, false)) stage_.Show(MakeStandbyScreen());
    if (event->type() != QEvent::Close || !StandsBy()) return QObject::eventFilter(object, event);
    event->ignore();
    HideInTray();
    return true;
}

bool RootView::StandsBy() const {
    return mode_ == TrayMode::OwnDevice && ownDevice_->state.Get().phase != OwnDevicePhase::Elsewhere;
}

void RootView::HideInTray() {
    Log(Logger::Tray, LogLevel::Info, "창 닫기 → 트레이로 숨김");
    RefusePairing();
    tray_.TellWindowHidden([this](bool mayHide) {
        if (mayHide) {
            window_.hide();
            return restTimer_.StartOnce(kRestAfter);
        }
        Log(Logger::Tray, LogLevel::Warn, "트레이 아이콘이 없어 창을 숨기지 않음");
        window_.showMinimized();
    });
}

// It may wait for weeks. The screen is made anew when somebody wants to see it.
void RootView::Rest() {
    if (window_.isVisible() || mode_ != TrayMode::OwnDevice || hasCard_) return;
    isResting_ = true;
    stage_.Show(new QWidget);
    PostToUi(anchor_.GetTarget(), ReleaseSpareMemory);  // the former screen has gone by then
}

void RootView::ScheduleClose(const QString& detail) {
    if (!closeTimer_.IsActive()) closeTimer_.StartOnce(GetSessionEndDisplayTime(detail));
}

void RootView::CloseApp() {
    Log(Logger::App, LogLevel::Info, "세션 종료 — 창 자동 닫기");
    window_.close();
}

}  // namespace rc
