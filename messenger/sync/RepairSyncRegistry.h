// Which streams ("chat", "message", "noti") are being received anew from their beginning. Each repair begins
// a new generation of its stream: replies to requests from before may still be stored, but must not move the
// stream's cursor any more.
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

    // To be remembered with each request. 0 for a stream that was never repaired.
    int64_t GetGeneration(const std::string& stream) const;
    bool IsCurrent(const std::string& stream, int64_t generation) const {
        return generation == GetGeneration(stream);
    }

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
