// This program's version, "1.0.0": the one that the build was given. Any thread.
#pragma once

#include <QString>

QString GetProgramVersion();

// "Release" or "Debug".
QString GetBuildName();
