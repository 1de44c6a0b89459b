#include "platform/DroppedFiles.h"

QStringList& DroppedPathList() {
    static QStringList paths;
    return paths;
}
