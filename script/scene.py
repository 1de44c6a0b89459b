"""What `script/run` shows: the messenger in its stand-in organisation, on this desktop or on a virtual one."""

import os
import sys
from pathlib import Path

from desktop import Desktop
from installation import Installation
from page import ScriptError
from trial.organisation import Organisation

FOLDER = Path("build/trial")
PICTURE = Path("build/window.png")
LOG = FOLDER / "messenger.log"


def this_desktop():
    """What a program needs to appear on the desktop of whoever called us, though it has a home folder of its own."""
    names = ("DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "XDG_SESSION_TYPE", "XDG_CURRENT_DESKTOP",
             "DBUS_SESSION_BUS_ADDRESS", "LANG")
    kept = {name: os.environ[name] for name in names if name in os.environ}
    return kept | {"XAUTHORITY": os.environ.get("XAUTHORITY", str(Path.home() / ".Xauthority"))}


def open_window(installation, log):
    with installation.start(desktop=this_desktop(), stderr=log) as messenger:
        print("The messenger is open. Quit it from its tray icon, or press Ctrl+C here.")
        return messenger.process.wait()


def play_scene(installation, log):
    print("No display here: the messenger opens in a virtual one.")
    with Desktop() as desktop, installation.start(desktop=desktop.environment, stderr=log) as messenger:
        with messenger.page() as page:
            sign_in(page)
            desktop.take_picture(PICTURE, window=desktop.wait_for_window("MorvaneTalk"))
            print(f"Picture of the window: {PICTURE}")
        return messenger.stop()


def sign_in(page):
    page.sign_in("hana")
    page.wait_for_view("main")
    print("Signed in as hana.")


def main():
    has_display = "DISPLAY" in os.environ or "WAYLAND_DISPLAY" in os.environ
    show = open_window if has_display else play_scene
    with Organisation(FOLDER / "organisation") as organisation, LOG.open("w") as log:
        print(f"The stand-in organisation is at {organisation.addresses['rest']}")
        exit_code = show(Installation(FOLDER, "build/release", organisation), log)
        if exit_code != 0:
            raise RuntimeError(f"the messenger ended with exit code {exit_code}")
        print("The messenger has ended in order.")


try:
    main()
except KeyboardInterrupt:
    pass
except (OSError, RuntimeError, ScriptError) as error:  # a time-out is an OSError
    sys.exit(f"script/run: {error}\nWhat the messenger said stands in {LOG}.")
