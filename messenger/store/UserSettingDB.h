// Settings: setting.db of each account, and common.db, which all accounts of an installation share. Both are
// made from the same template. Their table "config" (key, value, category) is read and written by DBMgr,
// which keeps it in memory; the rest is here.
//
// Any thread may call.
#pragma once

#include <QRect>
#include <cstdint>
#include <optional>
#include <vector>

#include "messenger/store/Database.h"

// Where a note that is pinned to the desktop was last.
struct PostitWindow {
    int64_t id = 0;
    QRect bounds;

    bool operator==(const PostitWindow&) const = default;
};

class CUserSettingDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Setting;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::General;

    explicit CUserSettingDB(const StoreLocation& location);

    bool SavePostitWindow(const PostitWindow& window);
    bool DeletePostitWindow(int64_t id);
    // In the order of their ids. No value when they couldn't be read.
    std::optional<std::vector<PostitWindow>> LoadPostitWindows();

private:
    void FillSchema(SchemaStatements& schema) const override;
    bool IsOnlyCopy() const override { return true; }
};
