#include "messenger/store/StoreReaders.h"

#include <algorithm>
#include <utility>

namespace {

// One for each thread that usually reads at the same time, and for a query inside the reading of another.
constexpr size_t kMaxIdle = 4;

}  // namespace

std::unique_ptr<SqliteConnection> StoreReaders::Take(std::string_view sql) {
    {
        const std::lock_guard lock(lock_);
        if (!idle_.empty()) {
            const auto prepared = std::find_if(idle_.begin(), idle_.end(),
                                               [&](const auto& reader) { return reader->HasStatement(sql); });
            if (prepared != idle_.end()) std::swap(*prepared, idle_.back());
            std::unique_ptr<SqliteConnection> reader = std::move(idle_.back());
            idle_.pop_back();
            return reader;
        }
    }
    auto reader = std::make_unique<SqliteConnection>();
    try {
        reader->OpenToRead(writer_);
    } catch (const SqliteException&) {
        return nullptr;
    }
    return reader;
}

void StoreReaders::GiveBack(std::unique_ptr<SqliteConnection> reader) {
    const std::lock_guard lock(lock_);
    if (idle_.size() < kMaxIdle) idle_.push_back(std::move(reader));
}

void StoreReaders::ReleaseMemory() {
    const std::lock_guard lock(lock_);
    for (const auto& reader : idle_) sqlite3_db_release_memory(reader->GetHandle());
}

void StoreReaders::Close() {
    const std::lock_guard lock(lock_);
    idle_.clear();
}
