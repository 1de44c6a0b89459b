// The web engine, which this program loads only when there is a page to show: linked, it would cost every
// start more time than all the rest. UI thread.
#pragma once

#include <memory>

#include "platform/web/PageHost.h"

namespace rc {

class WebModule {
public:
    // Opens the module's file, and no more: after an update, another version lies at its place.
    WebModule();
    ~WebModule();
    WebModule(const WebModule&) = delete;
    WebModule& operator=(const WebModule&) = delete;

    // Loads the engine the first time, which takes about 0.2 s. Null when it can't be loaded.
    std::unique_ptr<PageHost> CreatePage();

private:
    int file_ = -1;
    PageHostFactory createPage_;
};

}  // namespace rc
