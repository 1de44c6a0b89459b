#include <algorithm>

#include "platform/update/IUpdateManager.h"

bool IsVersionAtLeast(const QString& version, const QString& minimum) {
    const QStringList parts = version.split('.');
    const QStringList minimumParts = minimum.split('.');
    for (qsizetype i = 0; i < std::max(parts.size(), minimumParts.size()); ++i) {
        const int part = parts.value(i).toInt();
        const int minimumPart = minimumParts.value(i).toInt();
        if (part != minimumPart) return part > minimumPart;
    }
    return true;
}
