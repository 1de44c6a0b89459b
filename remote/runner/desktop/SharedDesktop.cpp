#include "remote/runner/desktop/SharedDesktop.h"

#include <fcntl.h>

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusReply>
#include <QDBusUnixFileDescriptor>
#include <QGuiApplication>
#include <QWindow>
#include <algorithm>
#include <utility>

#include "platform/DesktopPortal.h"
#include "platform/Task.h"
#include "remote/common/Log.h"
#include "remote/runner/desktop/Monitors.h"

namespace rc {

namespace {

constexpr char kRemoteDesktop[] = "org.freedesktop.portal.RemoteDesktop";
constexpr char kScreenCast[] = "org.freedesktop.portal.ScreenCast";
constexpr char kSession[] = "org.freedesktop.portal.Session";
constexpr int kPatienceMs = 1000;

// The part of GNOME's own that does what the portal is asked for.
constexpr char kGnome[] = "org.freedesktop.impl.portal.desktop.gnome";
constexpr char kGnomeSession[] = "org.freedesktop.impl.portal.Session";

constexpr char kBus[] = "org.freedesktop.DBus";
constexpr char kBusPath[] = "/org/freedesktop/DBus";

// Its name, whoever has had it, and that nobody has it now.
QStringList MatchEndOf(const char* service) {
    return {service, QString(), QString("")};
}

using Results = std::optional<QVariantMap>;

struct Step {
    const char* interface;
    const char* method;
    QVariantList arguments;
    QVariantMap options;
};

Answer<Results> AskPortal(DesktopPortal& portal, const Step& step) {
    return Answer<Results>([&portal, &step](auto onAnswer) {
        portal.Ask(step.interface, step.method, step.arguments, step.options, std::move(onAnswer));
    });
}

Task<Results> Do(DesktopPortal& portal, Step step) {
    Results results = co_await AskPortal(portal, step);
    if (!results) Log(LogLevel::Warn, "[portal] %s 거절 또는 실패", step.method);
    co_return results;
}

// The question has to stand above our window, which may stay above all others.
QString DescribeParent() {
    for (const QWindow* window : QGuiApplication::topLevelWindows()) {
        const bool isSeen = window->isVisible() && window->type() == Qt::Window;
        if (isSeen) return "x11:" + QString::number(window->winId(), 16);
    }
    return "";
}

struct Stream {
    uint32_t id = 0;
    QVariantMap properties;
};

const QDBusArgument& operator>>(const QDBusArgument& argument, Stream& stream) {
    argument.beginStructure();
    argument >> stream.id >> stream.properties;
    argument.endStructure();
    return argument;
}

std::vector<DisplayInfo> ListXMonitors() {
    const std::shared_ptr<xcb_connection_t> connection = ShareScreenConnection();
    return connection ? ListMonitors(connection.get()) : std::vector<DisplayInfo>();
}

// False when it counts other pixels than the desktop.
bool NameAsXDoes(std::vector<SharedMonitor>& monitors) {
    const std::vector<DisplayInfo> displays = ListXMonitors();
    for (SharedMonitor& monitor : monitors) {
        const auto display = std::ranges::find(displays, monitor.place, &DisplayInfo::place);
        if (display == displays.end()) return false;
        monitor.name = display->name;
    }
    return true;
}

// They come in any order.
std::vector<SharedMonitor> ReadMonitors(const QVariant& streams) {
    std::vector<SharedMonitor> monitors;
    for (const Stream& stream : qdbus_cast<QList<Stream>>(streams)) {
        const QPoint position = qdbus_cast<QPoint>(stream.properties["position"]);
        const QSize size = qdbus_cast<QSize>(stream.properties["size"]);
        monitors.push_back({.stream = stream.id,
                            .place = QRect(position, size),
                            .name = "stream-" + std::to_string(stream.id)});
    }
    std::ranges::sort(monitors, {}, [](const SharedMonitor& monitor) {
        return std::pair(monitor.place.x(), monitor.place.y());
    });
    return monitors;
}

}  // namespace

// Whoever destroys it takes it from the screen.
struct SharedDesktop::Question {
    std::function<void(Permission permission)> onAnswer;
    DesktopPortal portal{};
    UiAnchor anchor{};
    Tasks tasks{};
};

SharedDesktop::SharedDesktop() = default;
SharedDesktop::~SharedDesktop() = default;

SharedDesktop& SharedDesktop::Instance() {
    static auto* const instance = new SharedDesktop;
    return *instance;
}

// ---- UI thread

void SharedDesktop::Ask(std::function<void(Permission permission)> onAnswer) {
    question_ = std::make_unique<Question>(std::move(onAnswer));
    question_->tasks.Run(AskUser());
}

Task<> SharedDesktop::AskUser() {
    const Permission permission = co_await Begin();
    PostToUi(question_->anchor.GetTarget(), [this, permission] { Finish(permission); });  // it ends this task
}

Task<Permission> SharedDesktop::Begin() {
    static int count = 0;
    const QString token = "qz" + QString::number(++count);
    const Step creation = {kRemoteDesktop, "CreateSession", {}, {{"session_handle_token", token}}};
    const Results created = co_await Do(question_->portal, creation);
    if (!created) co_return Permission::Impossible;
    const QString session = created->value("session_handle").toString();
    Replace({.session = session});
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.connect(kPortalService, session, kSession, "Closed", this, SLOT(OnClosed()));
    // Either may crash, and nobody tells then.
    for (const char* service : {kPortalService, kGnome}) {
        bus.connect(kBus, kBusPath, kBus, "NameOwnerChanged", MatchEndOf(service), {}, this,
                    SLOT(OnClosed()));
    }

    constexpr uint kKeyboardAndPointer = 3, kMonitors = 1, kPointerDrawnIn = 2;
    const QVariant handle = QVariant::fromValue(QDBusObjectPath(session));
    const QVariantMap sources = {{"types", kMonitors}, {"multiple", true}, {"cursor_mode", kPointerDrawnIn}};
    const Step preparations[] = {
        {kRemoteDesktop, "SelectDevices", {handle}, {{"types", kKeyboardAndPointer}}},
        {kScreenCast, "SelectSources", {handle}, sources}};
    for (const Step& step : preparations) {
        if (!co_await Do(question_->portal, step)) co_return Permission::Impossible;
    }
    const Step question = {kRemoteDesktop, "Start", {handle, DescribeParent()}, {}};
    const Results results = co_await Do(question_->portal, question);
    if (!results) co_return Permission::Refused;
    Share share = {.session = session,
                   .monitors = ReadMonitors(results->value("streams")),
                   .mayControl = results->value("devices").toUInt() == kKeyboardAndPointer};
    Log(LogLevel::Info, "[portal] 화면 공유 허용 — 모니터 %zu개, 조종 %s", share.monitors.size(),
        share.mayControl ? "허용" : "안 함");
    share.areKnownToX = NameAsXDoes(share.monitors);
    const bool isShared = !share.monitors.empty();
    Replace(std::move(share));
    co_return isShared ? Permission::Granted : Permission::Refused;
}

void SharedDesktop::Finish(Permission permission) {
    const std::unique_ptr<Question> question = std::move(question_);
    if (permission == Permission::Granted) {
        keepAwake_.emplace("이 PC의 화면을 공유하고 있어요");
    } else {
        Close();
    }
    question->onAnswer(permission);
}

void SharedDesktop::OnClosed() {
    if (question_) return Finish(Permission::Refused);
    Log(LogLevel::Info, "[portal] 데스크톱에서 화면 공유를 끝냄");
    if (onClosed_) onClosed_();
}

void SharedDesktop::Close() {
    question_.reset();
    keepAwake_.reset();
    const QString session = Replace({}).session;
    if (session.isEmpty()) return;
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.disconnect(kPortalService, session, kSession, "Closed", this, SLOT(OnClosed()));
    // GNOME goes on, and says so, when the portal has crashed.
    for (const auto& [service, interface] : {std::pair(kPortalService, kSession), {kGnome, kGnomeSession}}) {
        bus.disconnect(kBus, kBusPath, kBus, "NameOwnerChanged", MatchEndOf(service), {}, this,
                       SLOT(OnClosed()));
        QDBusMessage call = QDBusMessage::createMethodCall(service, session, interface, "Close");
        call.setAutoStartService(false);
        bus.send(call);
    }
}

// ---- Any thread

SharedDesktop::Share SharedDesktop::GetShare() const {
    const std::lock_guard guard(lock_);
    return share_;
}

SharedDesktop::Share SharedDesktop::Replace(Share share) {
    const std::lock_guard guard(lock_);
    return std::exchange(share_, std::move(share));
}

// The portal tells their places only once, and X hears of each change.
std::vector<SharedMonitor> SharedDesktop::GetMonitors() const {
    const Share share = GetShare();
    if (!share.areKnownToX) return share.monitors;
    std::vector<SharedMonitor> monitors;
    const std::vector<DisplayInfo> displays = ListXMonitors();
    for (const SharedMonitor& monitor : share.monitors) {
        const DisplayInfo* display = FindDisplay(displays, monitor.name);
        if (display) monitors.push_back({monitor.stream, display->place, display->name, display->primary});
    }
    return monitors;
}

bool SharedDesktop::MayControl() const {
    return GetShare().mayControl;
}

QDBusMessage SharedDesktop::Call(const char* interface, const char* method,
                                 const QVariantList& arguments) const {
    const QString session = GetShare().session;
    if (session.isEmpty()) return {};
    QDBusMessage call = QDBusMessage::createMethodCall(kPortalService, kPortalPath, interface, method);
    call.setArguments(QVariantList{QVariant::fromValue(QDBusObjectPath(session)), QVariantMap()} + arguments);
    return QDBusConnection::sessionBus().call(call, QDBus::Block, kPatienceMs);
}

int SharedDesktop::OpenPipeWire() {
    const QDBusReply<QDBusUnixFileDescriptor> reply = Call(kScreenCast, "OpenPipeWireRemote", {});
    return reply.isValid() ? fcntl(reply.value().fileDescriptor(), F_DUPFD_CLOEXEC, 0) : -1;
}

bool SharedDesktop::Notify(const char* method, const QVariantList& arguments) {
    return Call(kRemoteDesktop, method, arguments).type() == QDBusMessage::ReplyMessage;
}

bool MayControlDesktop() {
    return !UsesPortal() || SharedDesktop::Instance().MayControl();
}

}  // namespace rc
