// Stands by for the user's own other devices as a test says.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "remote/app/own_device/IOwnDeviceController.h"

class FakeOwnDeviceController : public rc::IOwnDeviceController {
public:
    std::vector<std::string> calls;  // in their order
    QString deviceName = "사무실 PC";
    std::string serverOrigin = "https://remote.example:443";
    bool takesCodes = true;
    std::function<void()> onDrained;  // once it has been disposed of

    QString GetDeviceName() const override { return deviceName; }
    std::string GetServerOrigin() const override { return serverOrigin; }

    void Start() override { calls.push_back("start"); }
    void Dispose(std::function<void()> whenDrained) override {
        calls.push_back("dispose");
        onDrained = std::move(whenDrained);
    }

    void SignIn() override { calls.push_back("signIn"); }
    void CancelSignIn() override { calls.push_back("cancelSignIn"); }
    void RedeemPairCode(const std::string& text, std::function<void(bool)> onAnswer) override {
        calls.push_back("redeemPairCode " + text);
        onAnswer(takesCodes);
    }
    void StartQrPair() override { calls.push_back("startQrPair"); }
    void CancelQrPair() override { calls.push_back("cancelQrPair"); }
    void StandbyFromMessenger(const std::string& server, const std::string& code) override {
        calls.push_back("standbyFromMessenger " + server + " " + code);
    }
    void AnswerPairQuestion(PairAnswer answer) override {
        calls.push_back(answer == PairAnswer::Register ? "register" : "cancel");
        pairQuestion.Set({});
    }
    void SignOut() override { calls.push_back("signOut"); }

    void ClaimWaiting() override { calls.push_back("claimWaiting"); }
    void RetryNow() override { calls.push_back("retryNow"); }
    void Disconnect() override { calls.push_back("disconnect"); }
    void Rename(const QString& name) override { calls.push_back("rename " + name.toStdString()); }
    void SetAutoStart(bool isEnabled) override {
        calls.push_back("setAutoStart");
        autoStart.Set({.supported = true, .enabled = isEnabled});
    }
};
