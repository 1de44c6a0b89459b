// Which notes are pinned to the desktop, and where: kept in the account's settings, so that they come back
// with the next sign-in. Nothing happens while no account is open. UI thread.
#pragma once

#include <functional>
#include <vector>

#include "messenger/store/UserSettingDB.h"
#include "platform/UiThread.h"

// Nothing happens for a window without a note, whose id is no positive number.
void SavePostitSnapshot(const PostitWindow& window);
void RemovePostitSnapshot(int64_t id);

// None when they couldn't be read.
void LoadPostitSnapshots(UiAnchor::Target receiver,
                         std::function<void(const std::vector<PostitWindow>& windows)> onLoaded);

// Earlier versions kept each note's place in a file of its own.
void DeleteOldPostitSnapshotFiles();
