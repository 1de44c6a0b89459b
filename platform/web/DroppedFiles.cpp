#include "platform/web/DroppedFiles.h"

QStringList& DroppedPathList() {
    static QStringList paths;
    return paths;
}
