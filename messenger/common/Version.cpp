#include "messenger/common/Version.h"

QString GetProgramVersion() {
    return MORVANE_VERSION;
}

QString GetBuildName() {
    return MORVANE_BUILD;
}
