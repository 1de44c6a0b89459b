#include "platform/web/PageHost.h"
