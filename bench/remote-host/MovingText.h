// An X program that types or scrolls text over the whole screen. Each of its pictures has a number, which can
// be read from what a viewer sees.
#pragma once

#include <xcb/xcb.h>

#include <QImage>
#include <QSize>

#include "bench/remote-host/TextPage.h"
#include "platform/XConnection.h"

class MovingText {
public:
    enum class How { Typed, Scrolled };
    MovingText(QSize size, How how) : size_(size), how_(how) {
        const QImage page = DrawPage(size.width(), size.height() + kRowsEach * kPictures);
        xcb_connection_t* const x = connection_.get();
        xcb_create_pixmap(x, 24, page_, GetXRoot(x), page.width(), page.height());
        const uint32_t values[] = {0xFFFFFF, XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, false};
        xcb_create_gc(x, pen_, GetXRoot(x),
                      XCB_GC_FOREGROUND | XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, values);
        constexpr int kRowsAtOnce = 100;
        for (int top = 0; top < page.height(); top += kRowsAtOnce) {
            const int rows = std::min(kRowsAtOnce, page.height() - top);
            xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, page_, pen_, page.width(), rows, 0, top, 0, 24,
                          rows * page.bytesPerLine(), page.constScanLine(top));
        }
        const xcb_rectangle_t all = {0, 0, uint16_t(size.width()), uint16_t(size.height())};
        xcb_create_pixmap(x, 24, picture_, GetXRoot(x), size.width(), size.height());
        for (const xcb_drawable_t place : {picture_, GetXRoot(x)})
            xcb_poly_fill_rectangle(x, place, pen_, 1, &all);
        WaitForServer();
    }

    // Returns when it can be seen. The rows that it has changed are those above the answer.
    int Draw(int number) {
        xcb_connection_t* const x = connection_.get();
        int end = size_.height();
        if (how_ == How::Scrolled) {
            xcb_copy_area(x, page_, picture_, pen_, 0, kRowsEach * (number % kPictures), 0, 0, size_.width(),
                          size_.height());
        } else {
            constexpr int kLetter = 15;
            const int inLine = size_.width() / kLetter;
            const int left = number % inLine * kLetter, top = (number / inLine + 1) * kLineHeight;
            xcb_copy_area(x, page_, picture_, pen_, left, top, left, top, kLetter, kLineHeight);
            end = top + kLineHeight;
        }
        for (int bit = 0; bit < kBits; ++bit) {
            const uint32_t colour = number >> bit & 1 ? 0xFFFFFF : 0;
            const xcb_rectangle_t square = {int16_t(bit * kSquare), 0, kSquare, kSquare};
            xcb_change_gc(x, pen_, XCB_GC_FOREGROUND, &colour);
            xcb_poly_fill_rectangle(x, picture_, pen_, 1, &square);
        }
        // At once, as programs do it.
        xcb_copy_area(x, picture_, GetXRoot(x), pen_, 0, 0, 0, 0, size_.width(), end);
        WaitForServer();
        return end;
    }

    static int ReadNumber(const QImage& picture) {
        int number = 0;
        for (int bit = 0; bit < kBits; ++bit) {
            const QRgb seen = picture.pixel(bit * kSquare + kSquare / 2, kSquare / 2);
            number |= (qGray(seen) > 127) << bit;
        }
        return number;
    }

private:
    static constexpr int kRowsEach = 3, kPictures = 300;
    static constexpr int kBits = 12, kSquare = 16;

    void WaitForServer() {
        free(xcb_get_input_focus_reply(connection_.get(), xcb_get_input_focus(connection_.get()), nullptr));
    }

    const QSize size_;
    const How how_;
    const XConnection connection_ = ConnectToX();
    const xcb_pixmap_t page_ = xcb_generate_id(connection_.get());
    const xcb_pixmap_t picture_ = xcb_generate_id(connection_.get());
    const xcb_gcontext_t pen_ = xcb_generate_id(connection_.get());
};
