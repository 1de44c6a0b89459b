// Fetches the server's settings again when it announces a new front end, so that the windows that open from
// then on load that one; those that are open keep their page. It waits for up to a minute first: all clients
// hear of it at the same moment.
//
// The login handler owns it. UI thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>

#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/KelResponses.h"
#include "platform/Timer.h"

class SettingsRefetch {
public:
    SettingsRefetch(KelClient& kelClient, CHttpClient& httpClient)
        : kelClient_(kelClient), httpClient_(httpClient) {}

    // Takes the push "setConfig", which may tell other things too.
    void OnFrontendVersionSignal(const Json::Value& push);

    // The session has ended, and the REST client forgets its requests.
    void Cancel();

private:
    // After the pause and up to `spread` more.
    void ScheduleSettingsRefetch(std::chrono::milliseconds pause, std::chrono::milliseconds spread);
    void RefetchSettings();
    void OnSettingsRefetched(int64_t generation, const CSyncConfigResponse& reply);
    void RetrySettingsRefetch(const QString& reason);
    void ForgetSignal();

    KelClient& kelClient_;
    CHttpClient& httpClient_;

    // Each front end has a higher generation than the one before.
    int64_t seenFeGeneration_ = 0;     // the newest that was announced
    int64_t appliedFeGeneration_ = 0;  // the newest whose settings are here
    int refetchRetries_ = 0;
    bool refetchInFlight_ = false;
    bool refetchAgain_ = false;  // another one was announced meanwhile
    Timer refetchTimer_{[this] { RefetchSettings(); }};
};
