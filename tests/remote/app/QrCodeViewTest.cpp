#include "remote/app/QrCodeView.h"

#include <QProcess>
#include <QTemporaryDir>

#include "tests/remote/app/ScreenTest.h"

namespace {

std::string Read(const QString& picture) {
    QProcess reader;
    reader.start("zbarimg", {"--raw", "--quiet", picture});
    EXPECT_TRUE(reader.waitForFinished());
    return reader.readAllStandardOutput().trimmed().toStdString();
}

}  // namespace

TEST(QrCodeView, IsReadByACamera) {
    constexpr int kSize = 200;  // as on the screen
    const QTemporaryDir folder;
    const QString picture = folder.filePath("code.png");
    for (const std::string& text : {std::string("https://remote.example/qr?s=1&n=한글"),
                                    std::string("https://remote.example/") + std::string(270, 'x')}) {
        rc::QrCodeView view(text, kSize);
        ASSERT_TRUE(view.grab().save(picture));
        EXPECT_EQ(Read(picture), text);
    }
}

TEST(QrCodeView, StaysWhiteForWhatNoCodeHolds) {
    rc::QrCodeView view(std::string(5000, 'x'), 50);
    EXPECT_EQ(view.grab().toImage().pixelColor(25, 25), QColor(Qt::white));
}
