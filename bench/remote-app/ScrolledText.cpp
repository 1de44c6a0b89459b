// Scrolls text over the whole screen, 30 times a second, and the same into a file that the engine's test
// camera reads. Each picture has its number in its first row, as black and white squares, and is told with
// its time.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <QGuiApplication>
#include <QImage>
#include <QPainter>
#include <chrono>
#include <cstring>
#include <thread>

#include "platform/XConnection.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kLineHeight = 24, kStep = 48, kPages = 4;
constexpr int kSquare = 16, kSquares = 16;
constexpr auto kPause = std::chrono::microseconds(33'333);

QImage DrawText() {
    QImage text(kWidth, kPages * kHeight, QImage::Format_RGB32);
    text.fill(Qt::white);
    QPainter painter(&text);
    for (int line = 0; line * kLineHeight < text.height(); ++line) {
        const QString words =
            QString("%1  회의록 초안을 검토해 주세요. The quick brown fox %2 ").arg(line).arg(line * 7919);
        painter.drawText(0, line * kLineHeight + 18, words.repeated(4));
    }
    return text;
}

bool IsBlack(int picture, int square) {
    return picture >> square & 1;
}

// The screen. All of a picture appears at once.
class Screen {
public:
    explicit Screen(const QImage& text) {
        xcb_connection_t* const x = x_.get();
        root_ = GetXRoot(x);
        for (const auto& [pixmap, height] : {std::pair(&text_, text.height()), std::pair(&next_, kHeight)}) {
            *pixmap = xcb_generate_id(x);
            xcb_create_pixmap(x, 24, *pixmap, root_, kWidth, height);
        }
        pen_ = xcb_generate_id(x);
        xcb_create_gc(x, pen_, root_, 0, nullptr);
        for (int row = 0; row < text.height(); row += kLineHeight) {
            xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, text_, pen_, kWidth, kLineHeight, 0, row, 0, 24,
                          text.bytesPerLine() * kLineHeight, text.constScanLine(row));
        }
    }

    void Show(int picture, int firstRow) {
        xcb_connection_t* const x = x_.get();
        xcb_copy_area(x, text_, next_, pen_, 0, firstRow, 0, 0, kWidth, kHeight);
        for (int square = 0; square < kSquares; ++square) {
            const uint32_t colour = IsBlack(picture, square) ? 0 : 0xFFFFFF;
            const xcb_rectangle_t place = {static_cast<int16_t>(square * kSquare), 0, kSquare, kSquare};
            xcb_change_gc(x, pen_, XCB_GC_FOREGROUND, &colour);
            xcb_poly_fill_rectangle(x, next_, pen_, 1, &place);
        }
        xcb_copy_area(x, next_, root_, pen_, 0, 0, 0, 0, kWidth, kHeight);
        xcb_flush(x);
    }

private:
    const XConnection x_ = ConnectToX();
    xcb_window_t root_ = XCB_NONE;
    xcb_pixmap_t text_ = XCB_NONE, next_ = XCB_NONE;
    xcb_gcontext_t pen_ = XCB_NONE;
};

// The file. Text is grey, so only its brightness changes.
class Film {
public:
    Film(const char* path, const QImage& text) : text_(text.convertToFormat(QImage::Format_Grayscale8)) {
        const std::string head = "YUV4MPEG2 W1920 H1080 F30:1 Ip A1:1 C420jpeg\nFRAME\n";
        const size_t size = head.size() + kWidth * kHeight * 3 / 2;
        const int file = open(path, O_RDWR | O_CREAT | O_TRUNC, 0600);
        if (ftruncate(file, size) != 0) std::exit(1);
        auto* start = static_cast<char*>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
        std::memset(start, 128, size);
        std::memcpy(start, head.data(), head.size());
        picture_ = start + head.size();
    }

    void Show(int picture, int firstRow) {
        std::memcpy(picture_, text_.constScanLine(firstRow), kWidth * kHeight);
        for (int row = 0; row < kSquare; ++row) {
            for (int square = 0; square < kSquares; ++square) {
                std::memset(picture_ + row * kWidth + square * kSquare, IsBlack(picture, square) ? 16 : 235,
                            kSquare);
            }
        }
    }

private:
    const QImage text_;
    char* picture_ = nullptr;
};

}  // namespace

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    const QImage text = DrawText();
    Screen screen(text);
    Film film(argv[1], text);
    auto next = std::chrono::steady_clock::now();
    for (int picture = 1;; ++picture) {
        const int firstRow = picture * kStep % ((kPages - 1) * kHeight);
        const std::chrono::duration<double, std::milli> now =
            std::chrono::system_clock::now().time_since_epoch();
        screen.Show(picture, firstRow);
        film.Show(picture, firstRow);
        std::printf("%d %.1f\n", picture, now.count());
        std::fflush(stdout);
        std::this_thread::sleep_until(next += kPause);
    }
}
