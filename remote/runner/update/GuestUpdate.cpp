#include "remote/runner/update/GuestUpdate.h"

#include <QThreadPool>
#include <QUrl>
#include <chrono>
#include <optional>
#include <utility>

#include "platform/UiThread.h"
#include "platform/net/HttpPool.h"
#include "platform/net/HttpUrl.h"
#include "platform/update/Signature.h"
#include "remote/common/Log.h"
#include "remote/common/Text.h"

using namespace std::chrono_literals;

namespace rc {

struct GuestUpdate::Attempt {
    std::string address;
    UiAnchor anchor = {};
    HttpPool pool = {};
};

bool InstallerFileName(const std::string& address) {
    return ToLowerAscii(address.substr(0, address.find_first_of("?#"))).ends_with("/morvanetalk-setup.run");
}

GuestUpdate::GuestUpdate(UpdateHooks hooks) : hooks_(std::move(hooks)) {}
GuestUpdate::~GuestUpdate() = default;

void GuestUpdate::Cancel() {
    attempt_.reset();
}

bool GuestUpdate::DownloadAndRunUpdate(const std::string& address) {
    if (attempt_) return true;
    if (!InstallerFileName(address)) return OpenDownloadUrlInBrowser(address);
    attempt_ = std::make_unique<Attempt>(address);
    hooks_.status("새 버전을 받는 중이에요…");
    DownloadInstaller();
    return true;
}

void GuestUpdate::DownloadInstaller() {
    const std::optional<HttpUrl> url = SplitUrl(attempt_->address);
    if (!url || !url->origin.starts_with("https:")) {
        return ReportUpdateFailure("설치본 주소는 https 파일 주소여야 합니다");
    }
    const auto installer = std::make_shared<InstallerFile>(hooks_.folder);
    const auto finish = [this, receiver = attempt_->anchor.GetTarget(), settings = hooks_.settings,
                         installer](const HttpAnswer& answer) {
        const std::string problem = installer->Check(answer, ReadPublicKey(settings));
        PostToUi(receiver, [=, this] {
            problem.empty() ? RunInstallerSilently(*installer) : ReportUpdateFailure(problem);
        });
    };
    attempt_->pool.Send(
        {.origin = url->origin,
         .target = url->target,
         .headers = {{"User-Agent", "qz-remote-host/1.0"}},
         .redirects = HttpRequest::Redirects::HandOver,
         .limits = {.connect = 20s, .silence = 30s},
         .writeBody = [installer](const HttpAnswer& begun,
                                  std::string_view bytes) { return installer->Write(begun, bytes); }},
        // Reading the file again takes a while, and whoever cancels waits for the pool's thread.
        [finish](const HttpAnswer& answer) {
            QThreadPool::globalInstance()->start([=] { finish(answer); });
        });
}

void GuestUpdate::RunInstallerSilently(InstallerFile& installer) {
    const QStringList arguments = {"/SILENT", "/SUPPRESSMSGBOXES", "/NORESTART", "/CLOSEAPPLICATIONS"};
    if (!hooks_.run(installer.GetPath(), arguments)) return ReportUpdateFailure("설치기 실행 실패");
    installer.Keep();
    Log(LogLevel::Info, "새 버전 설치기 시작 — 앱 종료 요청");
    Cancel();
    hooks_.quit();
}

bool GuestUpdate::OpenDownloadUrlInBrowser(const std::string& address) {
    const bool isOpen = hooks_.openInBrowser(QUrl(QString::fromStdString(address)));
    if (!isOpen) Log(LogLevel::Warn, "새 버전 다운로드 주소 열기 실패");
    return isOpen;
}

void GuestUpdate::ReportUpdateFailure(const std::string& reason) {
    Log(LogLevel::Warn, "새 버전 자동 설치 실패 — %s → 브라우저로 대체", reason.c_str());
    const std::string address = std::exchange(attempt_, nullptr)->address;
    hooks_.status(OpenDownloadUrlInBrowser(address)
                      ? "자동 설치를 못 했어요. 브라우저에서 받아 주세요."
                      : "자동 설치를 못 했어요. 상담원에게 새 버전 설치 방법을 물어봐 주세요.");
}

}  // namespace rc
