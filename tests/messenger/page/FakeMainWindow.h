// A main window that only writes down what it is asked for.
#pragma once

#include <QStringList>

#include "messenger/page/IMainWindow.h"

class FakeMainWindow : public IMainWindow {
public:
    QStringList asked;
    int presence = 0;
    ShakeResult shakeResult = ShakeResult::Ok;
    bool isIndexUrlChanged = false;
    bool isOnScreen = true;

    QWidget* GetWidget() override { return nullptr; }
    void ShowAndActivateWindow() override { asked += "show"; }
    bool IsOnScreen() const override { return isOnScreen; }
    void StartAttentionFlash() override { asked += "flash"; }
    void HideWindow() override { asked += "hide"; }
    void Minimize() override { asked += "minimize"; }
    void Maximize() override { asked += "maximize"; }
    void Restore() override { asked += "restore"; }
    void SetCaptionHeight(int height) override { asked += QString("caption %1").arg(height); }
    void OnPageMouseMove(int x, int y) override { asked += QString("move %1,%2").arg(x).arg(y); }
    void OnPageMouseDown(int x, int y) override { asked += QString("press %1,%2").arg(x).arg(y); }
    void ToggleMaximizeFromPage(int y) override { asked += QString("toggle %1").arg(y); }
    ShakeResult StartShake(int amplitude, int durationMs) override {
        asked += QString("shake %1 px %2 ms").arg(amplitude).arg(durationMs);
        return shakeResult;
    }
    ShakeResult StopShake() override {
        asked += "stop shaking";
        return ShakeResult::Stopped;
    }
    void SetTrayPresence(int newPresence) override { presence = newPresence; }
    void SetTrayMenuState(const TrayMenuState& state) override {
        asked += QString("tray %1 %2").arg(state.memoWindows).arg(state.memoList);
    }
    void EnterMainLayout() override { asked += "main layout"; }
    void EnterLoginLayout() override { asked += "login layout"; }
    bool NavigateToIndexIfChanged() override {
        if (isIndexUrlChanged) asked += "navigate";
        return isIndexUrlChanged;
    }
    void RequestExit() override { asked += "exit"; }
};
