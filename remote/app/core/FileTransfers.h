// What a session tells of files: a question to the user, and how far a transfer is. Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <cstdint>
#include <optional>
#include <string>

#include "remote/common/Json.h"

namespace rc {

struct FileAsk {
    int64_t askId = 0;
    bool incoming = true;
    bool isCopied = false;  // on the other PC, to be pasted here
    int64_t fileCount = 0;
    int64_t totalBytes = 0;
    QStringList names{};  // without what lies in folders
    QString peer{};       // who sends; may be empty
    int64_t timeoutSeconds = 60;

    static std::optional<FileAsk> Decode(const rcjson::Value& event);

    QString GetTitle() const;
    QString GetSummary() const;  // "a, b, c 외 2건 · 3.3 MB"
};

struct FileProgress {
    std::string token;  // of the transfer
    bool sending = true;
    int64_t seq = 0;
    int64_t done = 0;
    int64_t total = 0;
    std::string outcome{};  // empty while it runs

    static std::optional<FileProgress> Decode(const rcjson::Value& event);

    bool IsFinished() const { return !outcome.empty(); }
    double GetFraction() const;
    QString GetLabel() const;
};

QString FormatBytes(int64_t bytes);  // "512 B", "1.5 KB", "10 KB"

// How a transfer has ended, for its user: some of the runner's words are only names.
QString DescribeOutcome(const std::string& outcome);

}  // namespace rc
