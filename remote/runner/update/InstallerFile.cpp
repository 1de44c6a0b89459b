#include "remote/runner/update/InstallerFile.h"

#include <curl/curl.h>
#include <unistd.h>

#include <QDir>
#include <QStandardPaths>
#include <cerrno>

#include "platform/Clock.h"
#include "platform/Folders.h"
#include "platform/update/Signature.h"
#include "remote/common/Log.h"

namespace rc {

namespace {

constexpr char kNames[] = "qz_remote-setup-*.run";

void DeleteOldInstallers(const QString& folder) {
    for (const QString& name : QDir(folder).entryList({kNames}, QDir::Files))
        QFile::remove(folder + "/" + name);
}

// Why there is no whole answer.
std::string DescribeFailure(const HttpAnswer::Failure& failure) {
    if (failure.status != 0 && failure.status != 200) {
        return "설치본 응답 상태 " + std::to_string(failure.status);
    }
    if (failure.code == CURLE_PARTIAL_FILE) return "설치본이 덜 받아짐";
    if (failure.status == 200) return "설치본 읽기 실패";
    Log(LogLevel::Error, "installer %s 실패 gle=%d", failure.isSent ? "recv" : "send", failure.code);
    if (failure.code == CURLE_PEER_FAILED_VERIFICATION) return "설치본 TLS 인증서 검증 실패";
    return failure.isSent ? "설치본 응답 수신 실패" : "설치본 요청 전송 실패";
}

}  // namespace

QString UpdateTempFolder() {
    return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/Velmora-Remote-Update";
}

InstallerFile::~InstallerFile() {
    if (!isKept_ && !GetPath().isEmpty()) file_.remove();
}

bool InstallerFile::Write(const HttpAnswer& begun, std::string_view bytes) {
    if (begun.status != 200) return false;
    if (!file_.isOpen()) problem_ = Begin(begun);
    const auto size = static_cast<qint64>(bytes.size());
    if (problem_.empty() && file_.pos() + size > kLargestInstaller) problem_ = "설치본 크기 상한 초과";
    if (problem_.empty() && file_.write(bytes.data(), size) != size) problem_ = "설치본 저장 실패";
    return problem_.empty();
}

std::string InstallerFile::Begin(const HttpAnswer& begun) {
    const std::string length(begun.GetHeader("Content-Length"));
    if (atoll(length.c_str()) > kLargestInstaller) return "설치본 크기 상한 초과";
    CreateDirectoryTree(folder_);
    if (!QFileInfo(folder_).isDir()) return "저장 폴더 생성 실패";
    DeleteOldInstallers(folder_);
    file_.setFileName(folder_ + QString("/qz_remote-setup-%1-%2.run").arg(getpid()).arg(TickMs()));
    const bool isOpen = file_.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered,
                                   QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return isOpen ? "" : "설치본 저장 파일 생성 실패 gle=" + std::to_string(errno);
}

std::string InstallerFile::Check(const HttpAnswer& answer, const QByteArray& publicKey) {
    if (!problem_.empty()) return problem_;
    if (answer.status == 0) return DescribeFailure(answer.failure);
    if (answer.status != 200) return "설치본 응답 상태 " + std::to_string(answer.status);
    if (!file_.isOpen()) return "설치본이 비어 있음";
    const qint64 size = file_.size();
    file_.close();  // some disks find only now that they are full
    if (file_.error() != QFile::NoError) return "설치본 저장 실패";
    Log(LogLevel::Info, "설치본 다운로드 완료 %lld bytes", static_cast<long long>(size));

    QFile program(GetPath());
    if (!program.open(QIODevice::ReadOnly) || program.read(4) != "\177ELF") {
        return "받은 파일이 실행 파일(ELF)이 아님";
    }
    return VerifyFileSignature(GetPath(), publicKey) ? "" : "받은 파일의 서명이 맞지 않음";
}

}  // namespace rc
