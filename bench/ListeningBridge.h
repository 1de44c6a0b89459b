// A bridge that tells when the page has its answer.
#pragma once

#include <QEventLoop>

#include "tests/messenger/page/FakeJsBridge.h"

class ListeningBridge : public FakeJsBridge {
public:
    QEventLoop answered;
    Json::Value answer;
    std::string rawAnswer;  // of a command that writes its answer as text

    void Resolve(const JsRequestContext& context, const Json::Value& value) override {
        FakeJsBridge::Resolve(context, value);
        answer = value;
        answered.quit();
    }
    void ResolveRaw(const JsRequestContext&, const std::string& json) override {
        rawAnswer = json;
        answered.quit();
    }
};
