"""What `script/run` shows: the messenger in its stand-in organisation, on this desktop or on a virtual one."""

import os
import sys
from pathlib import Path

from desktop import Desktop
from installation import Installation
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


def open_window(installation):
    with installation.start(desktop=this_desktop()) as messenger:
        print("The messenger is open. Quit it from its tray icon, or press Ctrl+C here.")
        return messenger.process.wait()


def play_scene(installation):
    with Desktop() as desktop, LOG.open("w") as log:
        print("No display here: the messenger opens in a virtual one.")
        with installation.start(desktop=desktop.environment, stderr=log) as messenger:
            with messenger.page() as page:
                greet(page)
                desktop.take_picture(PICTURE, window=desktop.wait_for_window("MorvaneTalk"))
                print(f"Picture of the window: {PICTURE}")
            exit_code = messenger.stop()
            print(f"The messenger has ended with exit code {exit_code}.")
            return exit_code


def greet(page):
    page.wait_for("document.querySelector('#status').dataset.kind != 'waiting'")
    print(f"The page greets: {page.run('document.querySelector(`#greeting`).textContent')}")
    print(f"The page asked the program who it is: {page.run('document.querySelector(`#status`).textContent')}")
    for fact in page.run("[...document.querySelectorAll('#facts div')].map((row) => row.innerText)"):
        print("  " + ": ".join(fact.split("\n")))


def main():
    has_display = "DISPLAY" in os.environ or "WAYLAND_DISPLAY" in os.environ
    with Organisation(FOLDER / "organisation") as organisation:
        print(f"The stand-in organisation is at {organisation.addresses['rest']}")
        installation = Installation(FOLDER, "build/release", organisation)
        return open_window(installation) if has_display else play_scene(installation)


try:
    sys.exit(main())
except KeyboardInterrupt:
    sys.exit(0)
except (OSError, RuntimeError, TimeoutError) as error:
    sys.exit(f"script/run: {error}\nWhat the messenger said stands in {LOG}.")
