// What the remote-control program tells whoever looks for a fault: a line on the standard error stream, which
// the desktop keeps in the journal. It writes no log file. Any thread.
#pragma once

namespace rc {

enum class LogLevel { Info, Warn, Error };

// With the formats of printf(). More than 1,023 bytes are cut off. Never a secret: tokens, nonces, codes.
[[gnu::format(printf, 2, 3)]] void Log(LogLevel level, const char* format, ...);

}  // namespace rc
