#include "platform/Gnome.h"

#include <QByteArrayList>

bool IsGnome() {
    return qgetenv("XDG_CURRENT_DESKTOP").split(':').contains("GNOME");
}
