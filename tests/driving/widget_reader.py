"""The process behind `widgets.py`, which tells what may be asked of it here: an action, a text, and how long to wait."""

import json
import sys
import time

import pyatspi
from gi.repository import Gio, GLib

PROGRAMS = ("qz_remote", "Morvane-Talk")


def make_programs_tell():
    """As a screen reader does when it starts."""
    Gio.bus_get_sync(Gio.BusType.SESSION).call_sync(
        "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set",
        GLib.Variant("(ssv)", ("org.a11y.Status", "IsEnabled", GLib.Variant("b", True))), None, 0, -1)


def read_widgets(parent):
    """All that are shown below this one."""
    for widget in parent:
        if widget and widget.getState().contains(pyatspi.STATE_SHOWING):
            yield widget
            yield from read_widgets(widget)


def read_all():
    return [widget for program in pyatspi.Registry.getDesktop(0) if program and program.name in PROGRAMS
            for widget in read_widgets(program)]


def can_be_pressed(widget):
    """A window can have actions, and has none."""
    return ("Action" in pyatspi.listInterfaces(widget) and widget.queryAction().nActions > 0
            and widget.getState().contains(pyatspi.STATE_ENABLED))


def find(text, is_suitable=lambda widget: True):
    """The one that is called so, else the first that has it in its name."""
    found = [widget for widget in read_all() if text in widget.name and is_suitable(widget)]
    return min(found, key=lambda widget: widget.name != text, default=None)


def press(text):
    widget = find(text, can_be_pressed)
    return widget and widget.queryAction().doAction(0)


def place(text):
    widget = find(text)
    return widget and list(widget.queryComponent().getExtents(pyatspi.DESKTOP_COORDS))


def see(text):
    """In the field that has the keyboard."""
    return any(widget.queryText().getText(0, -1) == text for widget in read_all()
               if widget.getState().contains(pyatspi.STATE_FOCUSED) and "Text" in pyatspi.listInterfaces(widget))


def read(_):
    return [widget.name for widget in read_all() if widget.name]


def main(action, text, patience):
    make_programs_tell()
    end = time.monotonic() + float(patience)
    while True:
        try:
            answer = action(text)
        except (GLib.Error, LookupError, NotImplementedError):  # it has gone meanwhile
            answer = None
        if answer or time.monotonic() > end:
            return print(json.dumps(answer or None))
        time.sleep(0.05)


main({"press": press, "place": place, "see": see, "read": read}[sys.argv[1]], *sys.argv[2:])
