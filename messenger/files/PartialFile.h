// What has arrived of a download. It outlives a broken connection and the program, and the next request goes
// on behind it. One of these writes the answer to one request, on the connections' thread; when the answer
// has ended it says what came of it.
#pragma once

#include <QFile>
#include <QString>
#include <memory>
#include <string>
#include <string_view>

#include "platform/net/HttpMessages.h"

struct DownloadTask;

// What stands between us and a server may answer with a page for people, as if that were the file.
bool IsPageInPlaceOf(const QString& fileName, const HttpAnswer& answer);

class PartialFile {
public:
    // Goes on behind as many bytes as the task has.
    explicit PartialFile(std::shared_ptr<DownloadTask> task);

    // Before the request is sent, and before it is sent again.
    void Begin();

    // False breaks the request off.
    bool Write(const HttpAnswer& begun, std::string_view bytes);

    // Broken: the bytes that are there stay for the next try. OtherFile: they belong to another file than the
    // server has now.
    enum class Outcome { Complete, Broken, OtherFile };
    Outcome GetOutcome(const HttpAnswer& answer) const;
    QString DescribeProblem(const HttpAnswer& answer) const;

    // After a complete answer: what is wrong all the same, empty when the whole file is there. Waits for the
    // disk.
    QString Close(const HttpAnswer& answer);

private:
    bool IsOfFile(const HttpAnswer& answer) const;
    bool Open(const HttpAnswer& begun);
    QString ReadServerError(const HttpAnswer& answer);

    const std::shared_ptr<DownloadTask> task_;
    const int64_t offset_;  // that the request asks for
    QFile file_;
    bool isOtherFile_ = false;
    QString problem_;        // of the disk
    std::string errorText_;  // that the server has sent in place of a file
};
