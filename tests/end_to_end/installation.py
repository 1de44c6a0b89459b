"""An installation of the messenger where people have it, in a home folder of its own."""

import os
import shutil
import socket
from pathlib import Path

import processes
from page import Page

SOURCE = Path(__file__).resolve().parents[2]
PROGRAM = "Morvane-Talk"
STORE_KEY = "raw:" + "5a" * 32  # nothing in these installations is secret, and most machines for tests have no keyring


class Installation:
    """Laid out anew over what the folder holds; what the program kept in the home folder stays."""

    def __init__(self, folder, build, organisation, settings="", store_key=STORE_KEY):
        """`build` is the folder of a build preset; `settings` are further lines of app.ini."""
        self.folder = Path(folder).resolve()
        self.home = self.folder / "home"
        self.program = self.home / ".local/share/MorvaneTalk/current" / PROGRAM
        self.variables = {}  # more of the program's environment
        self._organisation = organisation

        self._runtime = self.home / "run"
        for private in (self.home, self._runtime):
            private.mkdir(mode=0o700, parents=True, exist_ok=True)
        shutil.rmtree(self.program.parent, ignore_errors=True)
        self.program.parent.mkdir(parents=True)
        _link_or_copy(Path(build) / "bin" / PROGRAM, self.program)
        shutil.copytree(Path(build) / "bin/Skins", self.program.parent / "Skins")
        if (SOURCE / "messenger/html").exists():
            shutil.copytree(SOURCE / "messenger/html", self.program.parent / "html")
        self.program.with_name("app.ini").write_text(
            f"[store]\nkey={store_key}\n[server]\nrestUrl={organisation.addresses['rest']}\n{settings}\n",
            encoding="utf-8")
        organisation.authority.trust_in(self.home)

    def environment(self, desktop=None):
        """For the program on this desktop; without one it draws where nobody sees it."""
        return {
            "PATH": os.environ["PATH"],
            "LANG": "C.UTF-8",
            "HOME": str(self.home),
            "XDG_RUNTIME_DIR": str(self._runtime),
            "SSL_CERT_FILE": str(self._organisation.authority.certificate),
        } | (desktop or {"QT_QPA_PLATFORM": "offscreen"}) | self.variables

    def start(self, *arguments, desktop=None, **how):
        return Messenger([self.program, *arguments], self.environment(desktop), how)


class Messenger:
    """The running program, whose pages can be driven."""

    def __init__(self, command, environment, how):
        self._debugging_port = _free_port()
        debugging = {"QTWEBENGINE_REMOTE_DEBUGGING": f"127.0.0.1:{self._debugging_port}"}
        self.process = processes.start(command, env=environment | debugging, **how)
        self.was_killed = False

    def page(self, address_part="/static/qz/"):
        return Page(self._debugging_port, address_part)

    def stop(self):
        return processes.stop(self.process)

    def kill(self):
        self.was_killed = True
        self.process.kill()
        self.process.wait()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()


def _link_or_copy(source, target):
    # Never a symbolic link: the program would take the build folder for its own.
    try:
        os.link(source, target)
    except OSError:
        shutil.copy2(source, target)


def _free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]
