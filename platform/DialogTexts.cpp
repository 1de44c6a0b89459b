#include "platform/DialogTexts.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <QTranslator>

void TranslateDialogs() {
    auto* korean = new QTranslator(QCoreApplication::instance());
    if (korean->load("qtbase_ko", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(korean);
}
