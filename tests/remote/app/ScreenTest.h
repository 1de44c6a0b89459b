// One screen in a window of its own.
#pragma once

#include "remote/app/Stage.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/SchemeChannel.h"
#include "remote/app/core/ShareSourceChannel.h"
#include "tests/remote/app/Pictures.h"
#include "tests/remote/app/WindowTest.h"

class ScreenTest : public WindowTest {
protected:
    static constexpr QSize kGuestWindow{560, 620};
    static constexpr QSize kViewerWindow{1280, 720};
    static constexpr QSize kPickerWindow{820, 700};

    void Show(QWidget* screen, QSize size) {
        stage_.resize(size);
        stage_.Show(screen);
        stage_.show();
    }

    const QWidget& GetWindow() const override { return stage_; }

    rc::RemoteCore core_{runner_.channels.core.GetAppEnd()};
    rc::SchemeChannel scheme_{runner_.channels.scheme.GetAppEnd()};
    rc::ShareSourceChannel sources_{runner_.channels.core.GetAppEnd()};
    rc::Stage stage_;
};
