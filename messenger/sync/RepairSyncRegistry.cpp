#include "messenger/sync/RepairSyncRegistry.h"

#include "messenger/common/Log.h"

RepairSyncRegistry& GetRepairSyncRegistry() {
    static RepairSyncRegistry registry;
    return registry;
}

void RepairSyncRegistry::Begin(const std::string& stream) {
    Repair& repair = streams_[stream];
    ++repair.generation;
    repair.isRunning = true;
    DebugLog(QString("[RepairSync] %1 repair 시작 — 세대 %2 (이전 요청의 커서 전진 무효화)")
                 .arg(QString::fromStdString(stream))
                 .arg(repair.generation));
}

void RepairSyncRegistry::End(const std::string& stream) {
    const auto repair = streams_.find(stream);
    if (repair != streams_.end()) repair->second.isRunning = false;
}

bool RepairSyncRegistry::IsRunning(const std::string& stream) const {
    const auto repair = streams_.find(stream);
    return repair != streams_.end() && repair->second.isRunning;
}

int64_t RepairSyncRegistry::GetGeneration(const std::string& stream) const {
    const auto repair = streams_.find(stream);
    return repair == streams_.end() ? 0 : repair->second.generation;
}
