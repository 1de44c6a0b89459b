// Checks with the server that every push of a domain was applied here, in order and without a gap. The server
// numbers the pushes of each connection; we begin to count after HI, and every heartbeat tells it how far we
// are. The outcome is only logged: a domain where something doesn't add up is left alone for the rest of the
// connection, and the ordinary synchronisation goes on as ever.
//
// One for the process. UI thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

// The number that a push carries, as its member "syncCache".
struct SyncCacheEnvelope {
    std::string epoch;
    std::string domain;
    int64_t index = 0;
};
std::optional<SyncCacheEnvelope> ParseSyncCacheEnvelope(const Json::Value& pushBody);

// "noti", "message", or "" for a push of no domain.
std::string SyncCacheDomainOfCommand(int commandCode);

class SyncCacheV3Tracker {
public:
    // Which domains HI's reply offers ("syncCacheV3Domains"). Of those we follow the ones that we know.
    void SetAdvertisedSyncDomains(const Json::Value& domains);
    bool IsAdvertisedSyncDomain(const std::string& domain) const { return advertised_.contains(domain); }

    // Asks the server to begin counting. KelClient::SendNoopWithBody is the sender.
    using BeginSender =
        std::function<void(const Json::Value& body, std::function<void(const Json::Value& answer)> onReply,
                           std::function<void()> onFail)>;
    void SendBegin(const BeginSender& send);

    // For each push of an advertised domain, before it is applied.
    void CheckHeldIndex(const std::string& domain, const SyncCacheEnvelope& envelope);
    void OnPushWithoutEnvelope(const std::string& domain, int commandCode);

    // Whether the pushed item could be applied.
    enum class Applied { No, Yes };
    void NoteApplied(const std::string& domain, const SyncCacheEnvelope& envelope, Applied applied);

    // What a heartbeat asks, null for nothing, and the server's answer to it: KelClient::SetNoopHooks.
    Json::Value BuildCheck();
    void OnCheckResponse(const Json::Value& answer);

    // Forgets the connection's domains. Request numbers go on.
    void OnDisconnected();

private:
    struct DomainState {
        std::string epoch;
        int64_t applied = 0;     // all up to this one
        std::set<int64_t> held;  // above it, with a gap before them
        bool disqualified = false;
    };
    struct EarlyIndex {
        SyncCacheEnvelope envelope;
        Applied applied = Applied::No;
    };

    std::string NextRequestId(char prefix);
    void OnBeginResponse(const std::string& domain, const std::string& requestId, const Json::Value& answer);
    void OnBeginAnswer(const std::string& domain, const std::string& epoch, int64_t issued);
    void ExpireBegins();
    void ApplyIndex(const std::string& domain, DomainState& state, int64_t index, Applied applied);
    void OnCheckResult(const Json::Value& result);
    void Disqualify(const std::string& domain, DomainState& state, const QString& reason);
    void EnterLegacyMode(const std::string& domain, const QString& reason);

    std::set<std::string> advertised_;
    std::map<std::string, DomainState> tracked_;
    std::set<std::string> legacy_;                             // no new begin on this connection
    std::map<std::string, int64_t> pendingBegins_;             // sent when, by TickMs()
    std::map<std::string, std::vector<EarlyIndex>> preBegin_;  // what came before the answer
    std::string lastCheckId_;
    uint32_t requestCounter_ = 0;
};

SyncCacheV3Tracker& GetSyncCacheV3Tracker();
