#include "remote/runner/viewer/SchemeChannelHost.h"

#include <QAbstractItemView>
#include <QLineEdit>
#include <utility>

#include "remote/common/Log.h"

namespace rc {

namespace {

constexpr double kUsualTopInset = 44;
constexpr std::chrono::seconds kPagePatience(2);

// Takes folders and files alike. Qt's own accept() would open a folder instead. It may go at any moment, and
// Qt's menus and questions in it would crash then: it has none.
class FileOrFolderDialog : public QFileDialog {
public:
    FileOrFolderDialog(QWidget* parent, const QString& title, const QString& folder)
        : QFileDialog(parent, title, folder) {
        setOptions(DontUseNativeDialog | ReadOnly);
        setFileMode(ExistingFiles);
        for (QWidget* view : findChildren<QAbstractItemView*>()) {
            view->setContextMenuPolicy(Qt::NoContextMenu);
        }
        // Whenever its list opens, Korean syllables fall apart.
        for (QLineEdit* field : findChildren<QLineEdit*>()) field->setCompleter(nullptr);
    }

protected:
    void accept() override { QDialog::accept(); }
};

QStringList GetPaths(const rcjson::Value& arguments) {
    QStringList paths;
    for (const rcjson::Value& path : arguments.GetArray("paths")) {
        if (path.IsString()) paths += QString::fromStdString(path.AsString());
    }
    return paths;
}

}  // namespace

SchemeChannelHost::SchemeChannelHost(const Parts& parts, MethodChannel::End& channel)
    : parts_(parts), channel_(channel) {
    channel_.SetHandler(
        [this](const std::string& method, const rcjson::Value& arguments, const MethodChannel::Reply& reply) {
            reply(HandleMethodCall(method, arguments));
        });
    parts_.files.SetEventSink([this](const rcjson::Value& event) { OnFileEvent(event); });
    parts_.page.SetFileDropHandler([this](const QStringList& paths) { parts_.files.SendFiles(paths); });
}

SchemeChannelHost::~SchemeChannelHost() {
    CloseViewer();
    channel_.SetHandler({});
    parts_.files.SetEventSink({});
    parts_.page.SetFileDropHandler({});
}

void SchemeChannelHost::HandleLaunch(const std::string& url) {
    const LaunchRequest launch = ParseLaunchUrl(url);
    const bool isHosting = parts_.core.IsRunning();
    if (launch.kind == LaunchKind::Guest && launch.guestCode.empty() && isHosting) return;
    if (launch.kind == LaunchKind::Own && (isHosting || parts_.page.IsAttached())) {
        return Log(LogLevel::Info, "launch: own ignored — session already live");
    }
    rcjson::Value payload = BuildLaunchPayload(url);
    if (appAttached_) return channel_.Invoke("onLaunch", std::move(payload));
    storedLaunch_ = std::move(payload);
}

rcjson::Object SchemeChannelHost::BuildLaunchPayload(const std::string& url) {
    parts_.core.Stop();
    CloseViewer();
    pendingViewerNonce_.clear();
    ++generation_;

    const LaunchRequest launch = ParseLaunchUrl(url);
    if (launch.kind == LaunchKind::InvalidScheme) return {{"error", "invalidScheme"}};
    if (launch.kind == LaunchKind::MissingNonce) return {{"error", "missingNonce"}};
    const ServerParam server = ParseServerParam(url);
    if (server.state == ServerParam::State::Invalid) {
        Log(LogLevel::Warn, "launch 거부 — be 형식 오류(invalidServer)");
        return {{"error", "invalidServer"}};
    }
    rcjson::Object payload = BuildLaunchPayload(launch);
    if (server.state == ServerParam::State::Valid) payload["server"] = server.baseUrl;
    return payload;
}

rcjson::Object SchemeChannelHost::BuildLaunchPayload(const LaunchRequest& launch) {
    if (launch.kind == LaunchKind::View) {
        pendingViewerNonce_ = launch.nonce;
        return {{"mode", "viewer"}, {"gen", generation_}};
    }
    if (launch.kind == LaunchKind::Host) {
        parts_.core.SetPendingNonce(launch.nonce);
        return {{"mode", "host"}};
    }
    const bool isGuest = launch.kind == LaunchKind::Guest;
    const std::string& code = isGuest ? launch.guestCode : launch.ownCode;
    rcjson::Object payload{{"mode", isGuest ? "guest" : "own"}};
    if (!code.empty()) payload["code"] = code;
    return payload;
}

MethodAnswer SchemeChannelHost::HandleMethodCall(const std::string& method, const rcjson::Value& arguments) {
    if (method == "getInitialLaunch") {
        appAttached_ = true;
        return MethodAnswer::Success(std::exchange(storedLaunch_, {}));
    }
    if (method == "attachViewer") {
        return MethodAnswer::Success(rcjson::Object{{"result", AttachViewer(arguments)}});
    }
    if (method == "pickViewerFiles") {
        PickViewerFiles();
    } else if (method == "sendViewerFiles") {
        const std::string mode = arguments.GetString("mode");
        parts_.files.SendFiles(GetPaths(arguments), mode.empty() ? "explicit" : mode);
    } else if (method == "respondFileAsk") {
        parts_.files.RespondFileAsk(arguments.GetInt("askId", -1), arguments.GetBool("accept"));
    } else if (method == "cancelFileTransfer") {
        parts_.files.CancelTransfer();
    } else if (method == "setViewerInset") {
        const rcjson::Value* height = arguments.Find("height");
        parts_.page.SetTopInset(height ? height->AsDouble(kUsualTopInset) : kUsualTopInset);
    } else {
        return MethodAnswer::NotImplemented();
    }
    return MethodAnswer::Success();
}

const char* SchemeChannelHost::AttachViewer(const rcjson::Value& arguments) {
    if (arguments.GetInt("gen", -1) != generation_) return "staleGeneration";
    CloseViewer();
    expectedOrigin_ = arguments.GetString("expectedOrigin");
    beBaseUrl_ = arguments.GetString("beBaseUrl");
    parts_.page.Attach(arguments.GetString("url"), arguments.GetString("html"),
                       [this](ViewerWebView::Event event, const std::string& text, int code) {
                           OnViewerPageEvent(event, text, code);
                       });
    return "attached";
}

void SchemeChannelHost::PickViewerFiles() {
    if (fileDialog_) return fileDialog_->activateWindow();
    fileDialog_ = new FileOrFolderDialog(parts_.page.ParentWindow(), "원격 PC 로 보낼 파일·폴더를 고르세요",
                                         fileFolder_);
    fileDialog_->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(fileDialog_, &QFileDialog::accepted, fileDialog_, [this] {
        fileFolder_ = fileDialog_->directory().path();
        parts_.files.SendFiles(fileDialog_->selectedFiles());
    });
    fileDialog_->show();
}

void SchemeChannelHost::OnFileEvent(const rcjson::Value& event) {
    if (event.GetString("kind") != "sessionEnded") return channel_.Invoke("onFileEvent", event);
    // The page may have told of it already, or is about to: it knows who has ended it.
    if (event.GetInt("gen", -1) == generation_ && parts_.page.IsAttached())
        silentEnd_.StartOnce(kPagePatience);
}

}  // namespace rc
