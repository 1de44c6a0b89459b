// The body of a form with one file in it, as browsers send it. The file is read piece by piece while it goes
// out, so that its size doesn't matter.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/net/HttpMessages.h"

// A file, or a part of one. A server that gets fewer bytes than announced sees a broken request.
struct FormFile {
    QString name;  // as the server shall know it
    QString path;
    int64_t size = 0;
    int64_t offset = 0;
};

using FormTexts = std::vector<std::pair<std::string, std::string>>;  // in order: name and value

// Gives the request this body: the texts, then the file under the name "file". `onRead` hears now and then
// how many of the file's bytes have gone out, on the thread that sends them.
void SetMultipartForm(HttpRequest& request, const FormTexts& texts, const FormFile& file,
                      std::function<void(int64_t sent)> onRead = {});

// The same for a file that is in memory already, and small. Returns the body; the type goes into the header
// "Content-Type".
struct SmallForm {
    std::string type;
    std::string body;
};
inline constexpr char kAnyFileType[] = "application/octet-stream";
SmallForm MakeMultipartForm(const FormTexts& texts, const QString& fileName, const std::string& bytes,
                            const std::string& fileType = kAnyFileType);
