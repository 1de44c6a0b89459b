// The stand-in organisation of trial/, which runs as long as this test program, and is trusted by it. Tests
// share it: each begins by ending the faults that the one before has asked for.
#pragma once

#include <json/value.h>

#include <QProcess>
#include <QString>
#include <QTemporaryDir>
#include <string>

#include "platform/net/HttpPool.h"

class TrialOrganisation {
public:
    static TrialOrganisation& Get();

    TrialOrganisation();
    ~TrialOrganisation();

    QString GetRestUrl() const { return restUrl_; }
    int GetKelPort() const { return kelPort_; }  // on localhost

    // What trial/ offers to tests, "/trial/faults" for instance. The event loop runs on until
    // both have their answer.
    Json::Value Do(const std::string& path, const std::string& json = "{}");
    QStringList TakeHeard();

private:
    Json::Value Call(HttpRequest request);

    QTemporaryDir folder_;
    QProcess process_;
    QString restUrl_;
    int kelPort_ = 0;
    HttpPool pool_;
};
