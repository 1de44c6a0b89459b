#include "platform/Gnome.h"

#include <QByteArrayList>

bool IsGnome() {
    const QByteArrayList names = qgetenv("XDG_CURRENT_DESKTOP").split(':');
    // Two others are built of its parts and say so, but have a task bar.
    return names.contains("GNOME") && !names.contains("Budgie") && !names.contains("GNOME-Flashback");
}
