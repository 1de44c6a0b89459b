// The diary of updates, for whoever asks why one didn't happen. Any thread.
#pragma once

#include <QString>

// Goes to the debug log, and to "update_trace.log" while "enable_update_log.flag" lies in the folder
// ~/.local/share/MorvaneTalk. Each process begins a new one and keeps the last one as ".prev".
void UpdateTrace(const QString& text);
