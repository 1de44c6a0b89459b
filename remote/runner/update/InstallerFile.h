// The installer of a new version, while it comes in and until it is known to be the organisation's own. One
// thread at a time; its operations wait for the disk.
#pragma once

#include <QByteArray>
#include <QFile>
#include <QString>
#include <string>
#include <string_view>

#include "platform/net/HttpMessages.h"

namespace rc {

inline constexpr int64_t kLargestInstaller = 200 << 20;

// In the user's cache: among the temporary files, others could exchange what has been checked.
QString UpdateTempFolder();

class InstallerFile {
public:
    explicit InstallerFile(const QString& folder) : folder_(folder) {}

    // Deletes the file, unless it is kept.
    ~InstallerFile();

    // Takes the next bytes of the server's answer. The first ones make the file, in place of former ones.
    bool Write(const HttpAnswer& begun, std::string_view bytes);

    // What is wrong with the file once the answer has ended; nothing when whoever has this key has signed it.
    std::string Check(const HttpAnswer& answer, const QByteArray& publicKey);

    QString GetPath() const { return file_.fileName(); }
    void Keep() { isKept_ = true; }

private:
    std::string Begin(const HttpAnswer& begun);

    const QString folder_;
    QFile file_;
    std::string problem_;
    bool isKept_ = false;
};

}  // namespace rc
