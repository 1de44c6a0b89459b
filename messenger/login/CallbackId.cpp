#include "messenger/login/CallbackId.h"

#include <QRegularExpression>

bool IsValidCallbackId(const QString& id) {
    static const QRegularExpression pattern(R"(\A[A-Za-z0-9_]{1,64}\z)");
    return pattern.match(id).hasMatch();
}
