// The screens, with the runner in the test's hands.
#pragma once

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QLabel>
#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "remote/app/RootView.h"
#include "tests/WaitUntil.h"

inline constexpr char kServer[] = "https://talk.example:443";

class RootViewTest : public testing::Test {
protected:
    RootViewTest() {
        const auto handler = [this](const std::string& method, const rcjson::Value& arguments, auto reply) {
            calls_[method] = arguments;
            reply(answers_[method]);
        };
        runner_.SetHandler(handler);
        core_.SetHandler(handler);
        view_ = std::make_unique<rc::RootView>(channels_, kServer, [this] { hasShown_ = true; });
        view_->resize(1280, 720);
        WaitUntil([this] { return hasShown_; });
        view_->show();
    }

    void Tell(const std::string& method, rcjson::Object arguments) { Tell(runner_, method, arguments); }
    static void Tell(rc::MethodChannel::End& runner, const std::string& method, rcjson::Object arguments) {
        bool isDone = false;
        runner.Invoke(method, std::move(arguments), [&](const auto&) { isDone = true; });
        WaitUntil([&] { return isDone; });
    }

    bool Shows(const QString& text) const {
        return std::ranges::any_of(view_->findChildren<QLabel*>(), [&](const QLabel* label) {
            return label->isVisible() && label->text().contains(text);
        });
    }
    QAbstractButton* FindButton(const QString& text) const {
        for (auto* button : view_->findChildren<QAbstractButton*>()) {
            if (button->isVisible() && button->text() == text) return button;
        }
        return nullptr;
    }

    // The arguments of the runner's latest call of that name.
    rcjson::Value WaitForCall(const std::string& method) {
        EXPECT_TRUE(WaitUntil([&] { return calls_.contains(method); })) << method;
        return std::exchange(calls_[method], {});
    }

    rc::MethodChannels channels_;
    rc::MethodChannel::End& runner_ = channels_.scheme.GetRunnerEnd();
    rc::MethodChannel::End& core_ = channels_.core.GetRunnerEnd();
    std::map<std::string, rcjson::Value> calls_;
    std::map<std::string, rc::MethodAnswer> answers_;  // to calls that need one
    bool hasShown_ = false;
    std::unique_ptr<rc::RootView> view_;
};
