// Whether the desktop wants dark applications, as its settings portal says; false when nobody answers. Any
// thread; waits a moment for the answer.
#pragma once

bool IsSystemDarkTheme();
