// The screen savers of the desktops, as the session bus knows them: each name is that of a service, of its
// interface and, with slashes, of its object. Only for this folder.
#pragma once

#include <array>

inline constexpr std::array kScreenSavers = {"org.freedesktop.ScreenSaver", "org.gnome.ScreenSaver",
                                             "org.mate.ScreenSaver", "org.cinnamon.ScreenSaver"};
