// Stands by for the user's own other devices as a test says.
#pragma once

#include <string>
#include <vector>

#include "remote/app/own_device/OwnDeviceController.h"

class FakeOwnDeviceController : public rc::OwnDeviceController {
public:
    std::vector<std::string> calls;  // in their order

    void Start() override { calls.push_back("start"); }
    void StandbyFromMessenger(const std::string& server, const std::string& code) override {
        calls.push_back("standbyFromMessenger " + server + " " + code);
    }
    void Disconnect() override { calls.push_back("disconnect"); }
    void SetAutoStart(bool isEnabled) override {
        calls.push_back("setAutoStart");
        autoStart.Set({.supported = true, .enabled = isEnabled});
    }
};
