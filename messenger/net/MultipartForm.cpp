#include "messenger/net/MultipartForm.h"

#include <QFile>
#include <QUuid>
#include <algorithm>
#include <cstring>
#include <memory>

#include "messenger/common/Text.h"

namespace {

// Neither a name nor a type can end its header, or begin another.
std::string EscapeName(const std::string& name) {
    std::string escaped;
    for (const char c : name) {
        if (c == '"') {
            escaped += "%22";
        } else if (c == '\r') {
            escaped += "%0D";
        } else if (c == '\n') {
            escaped += "%0A";
        } else {
            escaped += c;
        }
    }
    return escaped;
}

// What stands before the file's bytes, and after them.
struct Frame {
    std::string type;
    std::string before;
    std::string after;
};

Frame MakeFrame(const FormTexts& texts, const QString& fileName, const std::string& fileType) {
    const std::string boundary = "----MorvaneTalk" + QUuid::createUuid().toString(QUuid::Id128).toStdString();
    const std::string part = "--" + boundary + "\r\nContent-Disposition: form-data; name=\"";
    Frame frame;
    frame.type = "multipart/form-data; boundary=" + boundary;
    for (const auto& [name, value] : texts) {
        frame.before += part + EscapeName(name) + "\"\r\n\r\n" + value + "\r\n";
    }
    frame.before += part + "file\"; filename=\"" + EscapeName(CStringToUtf8String(fileName)) +
                    "\"\r\nContent-Type: " + EscapeName(fileType) + "\r\n\r\n";
    frame.after = "\r\n--" + boundary + "--\r\n";
    return frame;
}

// Gives the pieces one after the other.
class FormReader {
public:
    FormReader(Frame frame, const FormFile& file, std::function<void(int64_t)> onRead)
        : frame_(std::move(frame)),
          file_(file.path),
          offset_(file.offset),
          left_(file.size),
          size_(file.size),
          onRead_(std::move(onRead)) {}

    int64_t GetSize() const {
        return static_cast<int64_t>(frame_.before.size() + frame_.after.size()) + size_;
    }

    // 0 at the end, and when the file can't give what it should.
    size_t Read(char* buffer, size_t size) {
        if (const size_t taken = Take(frame_.before, buffer, size)) return taken;
        if (left_ > 0) return ReadFile(buffer, size);
        return Take(frame_.after, buffer, size);
    }

private:
    static size_t Take(std::string& text, char* buffer, size_t size) {
        const size_t taken = std::min(text.size(), size);
        std::memcpy(buffer, text.data(), taken);
        text.erase(0, taken);
        return taken;
    }

    size_t ReadFile(char* buffer, size_t size) {
        if (!file_.isOpen() && !(file_.open(QIODevice::ReadOnly) && file_.seek(offset_))) return 0;
        const int64_t read = file_.read(buffer, std::min<int64_t>(size, left_));
        if (read <= 0) return 0;
        left_ -= read;
        if (onRead_) onRead_(size_ - left_);
        return read;
    }

    Frame frame_;
    QFile file_;
    const int64_t offset_;
    int64_t left_;
    const int64_t size_;
    const std::function<void(int64_t)> onRead_;
};

}  // namespace

void SetMultipartForm(HttpRequest& request, const FormTexts& texts, const FormFile& file,
                      std::function<void(int64_t)> onRead) {
    Frame frame = MakeFrame(texts, file.name, kAnyFileType);
    request.headers.emplace_back("Content-Type", frame.type);
    const auto reader = std::make_shared<FormReader>(std::move(frame), file, std::move(onRead));
    request.readBodySize = reader->GetSize();
    request.readBody = [reader](char* buffer, size_t size) { return reader->Read(buffer, size); };
}

SmallForm MakeMultipartForm(const FormTexts& texts, const QString& fileName, const std::string& bytes,
                            const std::string& fileType) {
    Frame frame = MakeFrame(texts, fileName, fileType);
    return {frame.type, frame.before + bytes + frame.after};
}
