// The least that a program can be which shows a picture of the screen: what the messenger's captures are
// measured against. Each line of its input makes it take one and show it over everything, with a red corner;
// an empty line takes the window away.
#include <QGuiApplication>
#include <QPainter>
#include <QPixmap>
#include <QRasterWindow>
#include <QScreen>
#include <QSocketNotifier>
#include <iostream>
#include <memory>
#include <string>

namespace {

class Picture : public QRasterWindow {
public:
    explicit Picture(QScreen& screen) : picture_(screen.grabWindow()) {
        setFlags(Qt::FramelessWindowHint | Qt::X11BypassWindowManagerHint);
        setGeometry(screen.geometry());
        show();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.drawPixmap(0, 0, picture_);
        painter.fillRect(0, 0, 10, 10, Qt::red);
    }

private:
    const QPixmap picture_;
};

}  // namespace

int main(int argc, char** argv) {
    QGuiApplication application(argc, argv);
    std::unique_ptr<Picture> picture;
    QSocketNotifier input(0, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, &input, [&] {
        std::string line;
        if (!std::getline(std::cin, line)) return QGuiApplication::quit();
        picture = line.empty() ? nullptr : std::make_unique<Picture>(*QGuiApplication::primaryScreen());
    });
    return application.exec();
}
