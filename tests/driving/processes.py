"""Starts the programs that a test or a scene needs, so that none outlives it."""

import os
import select
import subprocess
import time
from pathlib import Path


def start(command, **how):
    """Like `subprocess.Popen`; the program is killed when this process ends in any way."""
    return subprocess.Popen(["setpriv", "--pdeathsig", "KILL", "--", *map(str, command)], **how)


def be_patient(seconds):
    """So many seconds, or more by as much as all programs wait for each other on a busy machine."""
    return seconds * max(1, os.getloadavg()[0] / os.cpu_count())


def stop(process, patience=10):
    """Asks the program to end, and returns its exit code: -9 when it had to be killed."""
    process.terminate()
    try:
        return process.wait(be_patient(patience))
    except subprocess.TimeoutExpired:
        process.kill()
        return process.wait()


def command_line_of(process_id):
    """Empty once the process has ended."""
    try:
        return Path(f"/proc/{process_id}/cmdline").read_bytes()
    except OSError:
        return b""


def processes_with(program):
    """The processes that run this file."""
    found = []
    for process in Path("/proc").glob("[0-9]*"):
        try:
            if os.readlink(process / "exe") == str(program):
                found.append(int(process.name))
        except OSError:
            continue  # it has just ended
    return found


def processes_of(process_id):
    """The process with all its descendants."""
    children = {}
    for stat in Path("/proc").glob("[0-9]*/stat"):
        try:
            parent = stat.read_text().rpartition(")")[2].split()[1]
        except OSError:
            continue  # it has just ended
        children.setdefault(int(parent), []).append(int(stat.parent.name))
    found = [process_id]
    for each in found:
        found += children.get(each, [])
    return found


def read_line(file_descriptor, patience=10):
    """The first line that a program writes once it is ready."""
    text = b""
    while not text.endswith(b"\n"):
        if not select.select([file_descriptor], [], [], be_patient(patience))[0]:
            raise TimeoutError("the program doesn't get ready")
        part = os.read(file_descriptor, 1024)
        if not part:
            raise RuntimeError("the program ended while it started")
        text += part
    return text.decode().strip()


def wait_until(condition, what, patience=20, pause=0.02):
    """The first true value that `condition()` gives. `what` says in the error what didn't come about."""
    begin = time.monotonic()
    while True:
        value = condition()
        if value:
            return value
        if time.monotonic() > begin + be_patient(patience):
            raise TimeoutError(f"waited {time.monotonic() - begin:.0f} s in vain: {what}")
        time.sleep(pause)
