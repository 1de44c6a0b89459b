// What the web engine needs of a process before it is loaded.
#pragma once

// The environment variable with the switches of the browser below.
inline constexpr char kWebEngineSwitches[] = "QTWEBENGINE_CHROMIUM_FLAGS";

// Before other threads run: they read the environment at any time, and the engine's start adds to it. What is
// there already, it replaces in place.
void PrepareWebEnvironment();
