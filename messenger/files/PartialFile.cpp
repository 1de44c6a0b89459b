#include "messenger/files/PartialFile.h"

#include <QRegularExpression>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/files/FileHandler.h"
#include "messenger/net/TransferClient.h"

namespace {

constexpr int kWhole = 200;
constexpr int kPart = 206;
constexpr int kBehindItsEnd = 416;
constexpr size_t kLongestErrorText = 2047;
constexpr qint64 kLongestServerError = 64 * 1024;

// "bytes 1000-1499/1500", or "bytes */1500".
struct ContentRange {
    long long begin = -1;
    long long size = -1;  // of the whole file; -1: unknown
};

ContentRange ReadContentRange(const HttpAnswer& answer) {
    const std::string text(answer.GetHeader("Content-Range"));
    ContentRange range;
    long long end = 0;
    if (std::sscanf(text.c_str(), "bytes */%lld", &range.size) == 1) return range;
    std::sscanf(text.c_str(), "bytes %lld-%lld/%lld", &range.begin, &end, &range.size);
    return range;
}

int64_t ReadContentLength(const HttpAnswer& answer) {
    const std::string text(answer.GetHeader("Content-Length"));
    return text.empty() ? -1 : std::atoll(text.c_str());
}

}  // namespace

bool IsPageInPlaceOf(const QString& fileName, const HttpAnswer& answer) {
    static const QRegularExpression page(R"(\.[xs]?html?$)", QRegularExpression::CaseInsensitiveOption);
    return fileName.contains('.') && !fileName.contains(page) &&
           answer.GetHeader("Content-Type").starts_with("text/html");
}

PartialFile::PartialFile(std::shared_ptr<DownloadTask> task)
    : task_(std::move(task)), offset_(task_->bytesDone), file_(task_->partPath) {}

void PartialFile::Begin() {
    errorText_.clear();
}

bool PartialFile::Write(const HttpAnswer& begun, std::string_view bytes) {
    if (!file_.isOpen() && !IsOfFile(begun)) {
        errorText_ += bytes.substr(0, kLongestErrorText - errorText_.size());
        return true;
    }
    if (!file_.isOpen() && !Open(begun)) return false;
    if (file_.write(bytes.data(), bytes.size()) != static_cast<qint64>(bytes.size())) {
        problem_ = "파일 쓰기 실패";
        return false;
    }
    task_->bytesDone += bytes.size();
    return true;
}

bool PartialFile::IsOfFile(const HttpAnswer& answer) const {
    return (answer.status == kWhole || answer.status == kPart) && !IsPageInPlaceOf(task_->fileName, answer);
}

// A request that was given up may have written behind the offset since: that is cut off. Only then:
// closing a file that was emptied waits until its new content is on the disk.
bool PartialFile::Open(const HttpAnswer& begun) {
    const bool goesOn = begun.status == kPart;
    const int64_t offset = goesOn ? offset_ : 0;
    const ContentRange range = ReadContentRange(begun);
    // Unbuffered, so that a full disk shows at once.
    const bool isOpen = file_.open(QIODevice::ReadWrite | QIODevice::Unbuffered);
    isOtherFile_ = isOpen && goesOn && (range.begin != offset || file_.size() < offset);
    if (isOtherFile_) return false;
    const bool isTooLong = file_.size() > offset;
    if (!isOpen || (isTooLong && !file_.resize(offset)) || !file_.seek(offset)) {
        problem_ = "파일 열기 실패";
        return false;
    }
    const int64_t length = ReadContentLength(begun);
    task_->bytesDone = offset;
    task_->totalBytes = range.size >= 0 ? range.size : length >= 0 ? offset + length : -1;
    return true;
}

PartialFile::Outcome PartialFile::GetOutcome(const HttpAnswer& answer) const {
    const int status = GetHttpStatus(answer);
    if (offset_ > 0 && isOtherFile_) return Outcome::OtherFile;
    if (offset_ > 0 && status == kBehindItsEnd) {
        const int64_t size = ReadContentRange(answer).size;
        return size < 0 || size == offset_ ? Outcome::Complete : Outcome::OtherFile;
    }
    const bool isShort = file_.isOpen() && task_->totalBytes >= 0 && task_->bytesDone != task_->totalBytes;
    return IsOfFile(answer) && !isShort ? Outcome::Complete : Outcome::Broken;
}

QString PartialFile::DescribeProblem(const HttpAnswer& answer) const {
    const int status = GetHttpStatus(answer);
    if (!problem_.isEmpty()) return problem_;
    if (status == 0) return "요청 전송 실패";
    const QString text = Utf8StringToCString(errorText_);
    if (text.isEmpty() && (status == kWhole || status == kPart)) return "응답 수신 실패";
    return text.isEmpty() ? QString("HTTP %1").arg(status) : QString("HTTP %1: %2").arg(status).arg(text);
}

QString PartialFile::Close(const HttpAnswer& answer) {
    if (GetHttpStatus(answer) == kBehindItsEnd) return {};
    // The body of an empty file never comes.
    if (!file_.isOpen() && !Open(answer)) return problem_;
    file_.close();
    if (file_.error() != QFileDevice::NoError) return "파일 쓰기 실패";
    return ReadServerError(answer);
}

// Servers tell of errors with the status of a success, too. In place of a file that isn't JSON itself, that
// can be seen.
QString PartialFile::ReadServerError(const HttpAnswer& answer) {
    const bool isPage = answer.GetHeader("Content-Type").starts_with("text/html");
    if (task_->isOriginalImage && (isPage || file_.size() == 0)) return file_.remove(), "사진이 아님";
    const bool isExpected = task_->fileName.endsWith(".json", Qt::CaseInsensitive);
    const bool isJson = answer.GetHeader("Content-Type").starts_with("application/json");
    if (isExpected || !isJson || file_.size() > kLongestServerError) return {};
    if (!file_.open(QIODevice::ReadOnly)) return "파일 열기 실패";
    const Json::Value error = ParseJsonUtf8(file_.readAll().toStdString());
    file_.close();
    if (IsErrorCodeZero(error)) return {};
    file_.remove();
    const QString text = JsonGetCString(error, "errorMessage");
    return text.isEmpty() ? QString("errorCode=%1").arg(GetJsonErrorCode(error)) : text;
}
