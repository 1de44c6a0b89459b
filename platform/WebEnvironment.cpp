#include "platform/WebEnvironment.h"

#include <QByteArray>

void PrepareWebEnvironment() {
    for (const char* name : {kWebEngineSwitches, "force_s3tc_enable"}) {
        if (!qEnvironmentVariableIsSet(name)) qputenv(name, "");
    }
}
