"""What our programs show on a desktop, pages excepted: found by its text, or by the name that it has for people who can't
see it."""

import json
from pathlib import Path

from processes import be_patient

# Debian's packages for Python are there for the system's own.
READER = ["/usr/bin/python3", Path(__file__).with_name("widget_reader.py")]


def press(desktop, text, patience=20):
    """The button, once it is there and can be pressed. A part of its text will do."""
    _ask(desktop, "press", text, patience)


def wait_for(desktop, text, patience=20):
    """Where it stands on the screen, in the pixels of the program: left, top, width and height."""
    return tuple(_ask(desktop, "place", text, patience))


def wait_for_text(desktop, text, patience=20):
    """Exactly this one, in the field that has the keyboard."""
    _ask(desktop, "see", text, patience)


def read(desktop):
    """All texts that are shown now."""
    return _ask(desktop, "read", "", 5)


def _ask(desktop, action, text, patience):
    patience = be_patient(patience)
    answer = json.loads(desktop.run(*READER, action, text, str(patience)) or "null")
    if not answer:
        raise TimeoutError(f"waited {patience:.0f} s in vain to {action} “{text}”")
    return answer
