// Which streams ("chat", "message", "noti") are being received anew from their beginning, so that nobody
// begins that twice. It guards no cursor: what an earlier request still brings is kept from moving one by the
// runs themselves (OrdinarySync::run_, CChannelSyncHandler::Supersede()).
//
// One for the process. UI thread.
#pragma once

#include <cstdint>
#include <map>
#include <string>

class RepairSyncRegistry {
public:
    void Begin(const std::string& stream);
    void End(const std::string& stream);
    bool IsRunning(const std::string& stream) const;

    // The number of its repairs in this session, for the log.
    int64_t GetGeneration(const std::string& stream) const;

    // The session has ended.
    void Clear() { streams_.clear(); }

private:
    struct Repair {
        int64_t generation = 0;
        bool isRunning = false;
    };
    std::map<std::string, Repair> streams_;
};

RepairSyncRegistry& GetRepairSyncRegistry();
