"""Makes a machine sleep, lock its screen and shut down, as far as programs can tell. None is touched."""

import contextlib
import subprocess
from pathlib import Path

import processes

# Debian's packages for Python are there for the system's own.
SERVER = ["/usr/bin/python3", Path(__file__).with_name("logind_server.py")]


class Logind:
    """A stand-in for logind on a system bus of its own, until `close()`. `environment` is what programs need to find it."""

    def __init__(self):
        self._running = contextlib.ExitStack()
        bus = self._start(["dbus-daemon", "--session", "--nofork", "--print-address=1"], stderr=subprocess.DEVNULL)
        self.environment = {"DBUS_SYSTEM_BUS_ADDRESS": processes.read_line(bus.stdout.fileno())}
        self._server = self._start(SERVER, env=self.environment, stdin=subprocess.PIPE)
        self._await_answer()

    def tell(self, event):
        """"sleep", "wake", "shutdown", "stay" (it was called off), "lock", "unlock", "leave" (for another user's session)
        or "return". Waits for a program that listens, unless that could ask for it later.

        Sleep and shutdown begin when no program holds them up any more, or after five seconds.
        """
        self._write(event)
        self._await_answer()

    def get_blocks(self):
        """Which program keeps the machine from what: "qz_remote idle:sleep"."""
        self._write("blocks")
        return processes.read_line(self._server.stdout.fileno())

    def close(self):
        self._running.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def _write(self, line):
        self._server.stdin.write(f"{line}\n".encode())
        self._server.stdin.flush()

    def _await_answer(self):
        answer = processes.read_line(self._server.stdout.fileno())
        if answer != "done":
            raise RuntimeError(f"logind: {answer}")

    def _start(self, command, **how):
        process = processes.start(command, stdout=subprocess.PIPE, **how)
        for stream in filter(None, (process.stdin, process.stdout)):
            self._running.callback(stream.close)
        self._running.callback(processes.stop, process)
        return process
