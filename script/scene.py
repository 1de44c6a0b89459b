"""What `script/run` shows: the messenger in its stand-in organisation, on this desktop or on a virtual one."""

import os
import sys
from pathlib import Path

from desktop import Desktop
from installation import Installation
from page import ScriptError
from trial.organisation import Organisation

FOLDER = Path("build/trial")
PICTURES = Path("build/pictures")
LOG = FOLDER / "messenger.log"


def this_desktop():
    """What a program needs to appear on the desktop of whoever called us, though it has a home folder of its own."""
    names = ("DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "XDG_SESSION_TYPE", "XDG_CURRENT_DESKTOP",
             "DBUS_SESSION_BUS_ADDRESS", "LANG")
    kept = {name: os.environ[name] for name in names if name in os.environ}
    return kept | {"XAUTHORITY": os.environ.get("XAUTHORITY", str(Path.home() / ".Xauthority"))}


def open_window(installation, log):
    with installation.start(desktop=this_desktop(), stderr=log) as messenger:
        print("The messenger is open: sign in as hana, with the password trial.")
        print("Quit it from its tray icon, or press Ctrl+C here.")
        return messenger.process.wait()


def play_scene(installation, log):
    print("No display here: the messenger opens in a virtual one.")
    PICTURES.mkdir(exist_ok=True)
    with Desktop() as desktop:
        for scene in (first_day, next_morning):
            with installation.start(desktop=desktop.environment, stderr=log) as messenger, messenger.page() as page:
                scene(page, lambda name: take_picture(desktop, name))
                exit_code = messenger.stop()
            if exit_code != 0:
                break
    return exit_code


def take_picture(desktop, name):
    file = PICTURES / f"{name}.png"
    desktop.take_picture(file, window=desktop.wait_for_window("MorvaneTalk"))
    print(f"  {file}")


def first_day(page, take_picture):
    page.fill_in_sign_in("hana")
    print("Somebody signs in:")
    take_picture("sign-in")
    page.click("#sign-in-button")

    page.wait_for_view("main")
    page.click_when_there("#organisation [data-dept-id=d2] summary")  # 기획팀
    page.click_when_there("#organisation [data-user-id=u2]")
    page.wait_for("document.querySelector('#profile h1').innerText == '이두리'")
    print("She looks at a colleague of her department:")
    take_picture("organisation")

    page.click("#search")
    page.type("민서")
    people = page.wait_for("[...document.querySelectorAll('#search-results .name')].map((name) => name.innerText)")
    print(f"She looks for somebody, and finds {', '.join(people)}:")
    take_picture("search")


def next_morning(page, take_picture):
    page.wait_for_view("main")
    page.wait_for("document.querySelector('#organisation details') != null")
    print("At the second start the messenger signs in by itself:")
    take_picture("second-start")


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
