// Everything that standing by works with, in a test's hands, on a clock that stands still until the test
// moves it. Each test has an own-device folder of its own.
//
//     services_.store ...
//     RunFor(1min);
//     EXPECT_EQ(backend_.CountRequests("wait"), 2);
#pragma once

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QThreadPool>
#include <chrono>
#include <optional>
#include <string>
#include <utility>

#include "platform/Clock.h"
#include "platform/Folders.h"
#include "platform/ManualClock.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/own_device/OwnDeviceController.h"
#include "remote/app/own_device/OwnDeviceServices.h"
#include "tests/remote/app/FakeRunner.h"
#include "tests/remote/app/own_device/FakeBackend.h"
#include "tests/remote/app/own_device/FakeDesktop.h"

class StandbyFixture : public ::testing::Test {
protected:
    static constexpr char kServer[] = "https://remote.example:443";

    StandbyFixture() { CreateDirectoryTree(rc::OwnDeviceStore::GetDefaultFolder()); }
    ~StandbyFixture() override {
        Settle();
        RemoveTree(rc::OwnDeviceStore::GetDefaultFolder());
    }

    // Lets time pass, and everything happen that falls due meanwhile.
    void RunFor(std::chrono::milliseconds time) {
        constexpr std::chrono::milliseconds kStep(100);
        Settle();
        for (; time.count() > 0; time -= kStep) {
            clock_.Advance(std::min(time, kStep));
            Settle();
        }
    }

    // Until nobody has anything left to do at this moment: each round brings whoever waits one answer
    // further.
    static void Settle() {
        for (int round = 0; round < 20; ++round) {
            QThreadPool::globalInstance()->waitForDone();
            QCoreApplication::sendPostedEvents();
        }
    }

    // What a task gives, or throws.
    template <typename Value>
    Value Await(Task<Value> task) {
        Outcome<Value> outcome;
        tasks_.Run(Keep(std::move(task), outcome));
        Settle();
        while (!outcome.IsKnown()) RunFor(std::chrono::seconds(1));
        return outcome.Take();
    }

    // ---- The controller

    void Start() {
        controller_.emplace(services_, core_);
        controller_->Start();
        Settle();
    }

    // This PC has been signed in earlier.
    void StoreLogin(std::chrono::seconds accessLife = std::chrono::hours(1), const char* server = kServer) {
        rcjson::Object login = backend_.IssueTokens().json;
        login["expiresIn"] = accessLife.count();
        desktop_.login = rc::HostTokens::FromResponse(login, UnixMs(), {}, server)->Encode();
    }

    // As the program does when it ends, or leaves the screen. False when it takes longer than it may.
    bool Dispose() {
        bool isDrained = false;
        controller_->Dispose([&] { isDrained = true; });
        for (int second = 0; second < 8 && !isDrained; ++second) RunFor(std::chrono::seconds(1));
        controller_.reset();
        return isDrained;
    }

    rc::OwnDevicePhase GetPhase() const { return controller_->state.Get().phase; }
    std::string GetMessage() const { return controller_->state.Get().message.toStdString(); }

    ManualClock clock_;
    FakeRunner runner_;
    FakeDesktop desktop_{runner_.channels.ownDevice};
    FakeBackend backend_;
    rc::RemoteCore core_{runner_.channels.core.GetAppEnd()};
    rc::OwnDeviceServices services_{runner_.channels.ownDevice.GetAppEnd(), kServer, backend_.GetTransport()};
    const rc::RemoteServer server_ = rc::RemoteServer::Fallback(kServer);
    std::optional<rc::OwnDeviceController> controller_;

private:
    template <typename Value>
    static Task<> Keep(Task<Value> task, Outcome<Value>& outcome) {
        outcome = co_await Try(std::move(task));
    }

    Tasks tasks_;
};
