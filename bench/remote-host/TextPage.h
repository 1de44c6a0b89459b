// Dense Korean text and code.
#pragma once

#include <QFont>
#include <QImage>
#include <QPainter>

inline constexpr int kLineHeight = 19;

inline QImage DrawPage(int width, int height) {
    QImage page(width, height, QImage::Format_RGB32);
    page.fill(Qt::white);
    QPainter painter(&page);
    QFont font("Noto Sans CJK KR");
    font.setPixelSize(14);
    painter.setFont(font);
    const QString text =
        "회의록을 정리해서 공유합니다. const auto rows = Read(file, %1); // 다음 주까지 검토해 주세요. ";
    for (int line = 0; line < height / kLineHeight; ++line) {
        painter.drawText(line * 7 % 40, kLineHeight * line + 15, text.arg(line * 7919).repeated(4));
    }
    return page;
}
