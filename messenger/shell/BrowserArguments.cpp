#include "messenger/shell/BrowserArguments.h"

#include "messenger/common/AppSettings.h"

QString BuildBrowserArguments() {
    static constexpr const char* kGpuSwitches[] = {
        "",
        " --disable-gpu",
        " --disable-gpu --disable-gpu-compositing",
        " --disable-gpu --disable-gpu-compositing --use-gl=angle --use-angle=swiftshader",
    };
    // Paint holding shows the old picture for half a second when a page begins without text.
    return QString(
               "--disable-background-networking --no-first-run --disable-component-update "
               "--disable-default-apps --disable-extensions --disable-sync --noerrdialogs "
               "--disable-features=PaintHolding") +
           kGpuSwitches[AppSettings::Get().GetDisableGpu()];
}
