// A main window that only writes down what it is asked for.
#pragma once

#include <QStringList>

#include "messenger/page/IMainWindow.h"

class FakeMainWindow : public IMainWindow {
public:
    QStringList asked;
    bool isIndexUrlChanged = false;

    void ShowAndActivateWindow() override { asked += "show"; }
    void HideWindow() override { asked += "hide"; }
    void Minimize() override { asked += "minimize"; }
    void Maximize() override { asked += "maximize"; }
    void Restore() override { asked += "restore"; }
    void EnterMainLayout() override { asked += "main layout"; }
    void EnterLoginLayout() override { asked += "login layout"; }
    bool IsIndexUrlChanged() const override { return isIndexUrlChanged; }
    bool NavigateToIndexIfChanged() override {
        if (isIndexUrlChanged) asked += "navigate";
        return isIndexUrlChanged;
    }
    void RequestExit() override { asked += "exit"; }
};
