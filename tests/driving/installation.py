"""An installation of the messenger where people have it, in a home folder of its own."""

import contextlib
import json
import os
import random
import shutil
import signal
import socket
import tempfile
from pathlib import Path

import processes
from page import HOST, Page, find_page
from trial.releases import sign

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
        self.organisation = organisation
        self._build = Path(build) / "bin"

        self._runtime = self.home / "run"
        for private in (self.home, self._runtime):
            private.mkdir(mode=0o700, parents=True, exist_ok=True)
        for folder in ("current", "next", "packages"):
            shutil.rmtree(self.program.parents[1] / folder, ignore_errors=True)
        self.program.parent.mkdir(parents=True)
        _link_or_copy(self._build / PROGRAM, self.program)
        shutil.copytree(self._build / "Skins", self.program.parent / "Skins")
        for picture in ("icon.png", "launcher.png"):
            shutil.copy2(SOURCE / "messenger/shell" / picture, self.program.parent)
        self.remote_program = self.program.parent / "qz_remote/qz_remote"
        self.remote_program.parent.mkdir()
        for file in self._build.glob("qz_remote*"):
            _link_or_copy(file, self.remote_program.with_name(file.name))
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
            "SSL_CERT_FILE": str(self.organisation.authority.certificate),
        } | (desktop or {"QT_QPA_PLATFORM": "offscreen"}) | self.variables

    def start(self, *arguments, desktop=None, **how):
        return RunningProgram([self.program, *arguments], self.environment(desktop), how)

    def start_remote(self, *arguments, desktop=None, by_browser=False, **how):
        """The remote-control program, with links as the messenger hands them over, or as a browser does."""
        links = [] if by_browser else [argument for argument in arguments if "://" in argument]
        environment = self.environment(desktop) | ({"MORVANETALK_LINKS": "\n".join(links)} if links else {})
        visible = [argument for argument in arguments if argument not in links]
        return RunningProgram([self.remote_program, *visible], environment, how)

    def record_openings(self):
        """Programs that start from here on open nothing with the desktop. What they would have opened last stands in
        the file that this returns."""
        opened, opener = self.folder / "opened", self.folder / "bin/xdg-open"
        opener.parent.mkdir(exist_ok=True)
        opener.write_text(f'#!/bin/sh\necho "$1" > {opened}\n')
        opener.chmod(0o755)
        self.variables["PATH"] = f"{opener.parent}:{os.environ['PATH']}"
        return opened

    def accept_updates(self):
        """Makes it version 1.0.0, which the organisation's releases bring up to date."""
        current, releases = self.program.parent, self.organisation.releases
        (current / "update.json").write_text(json.dumps(releases.settings))
        (current / "version").write_text("1.0.0")
        shutil.copy2(self._build / "Update", current)
        sign(current / "Update", releases.key)
        shutil.copy2(current / "Update", current.parent)

    def publish_next_version(self, change=lambda program: None):
        """Offers the same program as version 1.1.0, which may be changed before. Returns the package."""
        with self.make_next_version() as program:
            change(program)
            return self.organisation.releases.publish(program, "1.1.0")

    def publish_next_setup(self):
        """The same as a setup program. Returns it."""
        with self.make_next_version() as program:
            return self.organisation.releases.publish_setup(self._build / "MorvaneTalk-Setup", program)

    def start_next_setup(self, *arguments, desktop):
        return RunningProgram([self.publish_next_setup(), *arguments], self.environment(desktop), {})

    @contextlib.contextmanager
    def make_next_version(self):
        """In a folder of its own."""
        with tempfile.TemporaryDirectory(dir=self.folder) as folder:
            program = Path(folder) / "1.1.0"
            shutil.copytree(self.program.parent, program)
            shutil.copy2(self._build / "next_version", program / PROGRAM)
            (program / "version").write_text("1.1.0")
            yield program

    def stop(self):
        """Ends the program also when an update has made it another process, or does so now, and what it has started."""
        def running():
            return processes.processes_with(self.program) + processes.processes_with(self.remote_program)

        asked = set()

        def is_over():
            for process in {*running()} - asked:
                with contextlib.suppress(ProcessLookupError):  # it has just ended
                    os.kill(process, signal.SIGTERM)
                asked.add(process)
            return not running()

        processes.wait_until(is_over, "the program has ended")


class RunningProgram:
    """Its pages can be driven."""

    def __init__(self, command, environment, how):
        self._debugging_port = _free_port()
        debugging = {"QTWEBENGINE_REMOTE_DEBUGGING": f"{HOST}:{self._debugging_port}"}
        self.process = processes.start(command, env=environment | debugging, **how)
        self.was_killed = False

    def page(self, address_part="/static/qz/"):
        return Page(self._debugging_port, address_part)

    def has_page(self, address_part):
        return find_page(self._debugging_port, address_part) is not None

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
    """One below those that the system hands out: somebody else would get it before the program binds it."""
    while True:
        port = random.randrange(20_000, 32_768)
        with contextlib.suppress(OSError), socket.socket() as probe:
            probe.bind((HOST, port))
            return port
