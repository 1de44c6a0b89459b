#include "platform/SpareMemory.h"

#include <malloc.h>

#include <QtGui/qtguiglobal.h>

// Qt's own, in no public header. By itself it keeps all fonts for good while it takes them for small.
class Q_GUI_EXPORT QFontCache {
public:
    static QFontCache* instance();
    void clear();
};

void ReleaseSpareMemory() {
    QFontCache::instance()->clear();
    malloc_trim(0);
}
