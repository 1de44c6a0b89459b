"""Starts the programs that a test or a scene needs, so that none outlives it."""

import os
import select
import subprocess
import time


def start(command, **how):
    """Like `subprocess.Popen`; the program is killed when this process ends in any way."""
    return subprocess.Popen(["setpriv", "--pdeathsig", "KILL", "--", *map(str, command)], **how)


def stop(process, patience=10):
    """Asks the program to end, and returns its exit code: -9 when it had to be killed."""
    process.terminate()
    try:
        return process.wait(patience)
    except subprocess.TimeoutExpired:
        process.kill()
        return process.wait()


def read_line(file_descriptor, patience=10):
    """The first line that a program writes once it is ready."""
    text = b""
    while not text.endswith(b"\n"):
        if not select.select([file_descriptor], [], [], patience)[0]:
            raise TimeoutError("the program doesn't get ready")
        part = os.read(file_descriptor, 1024)
        if not part:
            raise RuntimeError("the program ended while it started")
        text += part
    return text.decode().strip()


def wait_until(condition, what, patience=20):
    """The first true value that `condition()` gives. `what` says in the error what didn't come about."""
    end = time.monotonic() + patience
    while True:
        value = condition()
        if value:
            return value
        if time.monotonic() > end:
            raise TimeoutError(f"waited {patience} s in vain: {what}")
        time.sleep(0.02)
