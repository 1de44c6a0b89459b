// A bridge that tells when the page has its answer.
#pragma once

#include <QEventLoop>

#include "tests/messenger/page/FakeJsBridge.h"

class ListeningBridge : public FakeJsBridge {
public:
    QEventLoop answered;
    Json::Value answer;

    void Resolve(const JsRequestContext& context, const Json::Value& value) override {
        FakeJsBridge::Resolve(context, value);
        answer = value;
        answered.quit();
    }
};
