// What a screen looks like, for people: "build/pictures/remote-<name>.png", "…@150.png" as a monitor with a
// scale of 150 % shows it, and both "…-dark" on a dark desktop.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QDir>
#include <QImage>
#include <QWidget>

inline void SavePicture(QWidget& widget, const QString& name) {
    const QDir folder(QCoreApplication::applicationDirPath() + "/../../pictures");
    ASSERT_TRUE(folder.mkpath("."));
    const QPalette usual = QApplication::palette();
    for (const auto& [palette, tone] : {std::pair(usual, ""), {QPalette(QColor("#202020")), "-dark"}}) {
        QApplication::setPalette(palette);
        QCoreApplication::processEvents();  // everything finds its place
        for (const auto& [scale, end] : {std::pair(1.0, ".png"), {1.5, "@150.png"}}) {
            QImage picture((QSizeF(widget.size()) * scale).toSize(), QImage::Format_RGB32);
            picture.setDevicePixelRatio(scale);
            picture.fill(Qt::white);
            widget.render(&picture);
            EXPECT_TRUE(picture.save(folder.filePath("remote-" + name + tone + end)));
        }
    }
    QApplication::setPalette(usual);
}
