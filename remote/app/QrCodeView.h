// A text as a QR code, for the camera of a phone. UI thread.
#pragma once

#include <QImage>
#include <QWidget>
#include <string>

namespace rc {

class QrCodeView : public QWidget {
public:
    QrCodeView(const std::string& text, int size);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage modules_;  // a pixel for each; empty when the text is too long for any code
};

}  // namespace rc
