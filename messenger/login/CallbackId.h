// Pages may choose the id under which a sign-in is answered. It becomes a part of a function's name. Any
// thread.
#pragma once

#include <QString>

// 1 to 64 letters, digits or "_", all ASCII.
bool IsValidCallbackId(const QString& id);
