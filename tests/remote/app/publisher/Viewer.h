// The other end: a page in the web engine that answers an offer, and looks at the picture that comes.
#pragma once

#include <QColor>
#include <QPoint>
#include <QSize>
#include <memory>
#include <string>

#include "platform/web/PageHost.h"
#include "remote/common/Json.h"
#include "tests/platform/web/PageServer.h"

class Viewer {
public:
    explicit Viewer(std::unique_ptr<PageHost> page);

    // The answer to the offer; empty when there is none. The picture comes by itself.
    std::string Answer(const std::string& offer);
    // As a peer's program gives it, which decodes nothing but VP8.
    std::string AnswerAsPeer(const std::string& offer);

    // Of the newest picture.
    QSize GetSize();
    QColor GetColour(QPoint place);

private:
    std::string Answer(const std::string& offer, const char* codec);
    rcjson::Value Ask(const QString& script);

    PageServer server_;
    const std::unique_ptr<PageHost> page_;
};
