"""Another user of the same PC: what he sees there, and what he reaches."""

import os
import subprocess

import processes

CAN_BE_PLAYED = os.geteuid() == 0  # without it, his programs are the user's own
_USER = ["--reuid=65534", "--regid=65534", "--clear-groups"] if CAN_BE_PLAYED else []
_RUN = ["setpriv", *_USER, "--pdeathsig=KILL", "/usr/bin/python3", "-c"]

# What `ps` shows, too, but without missing a program that ends soon.
WATCH = """
import glob
known = set()
while True:
    for name in glob.glob("/proc/[0-9]*/cmdline"):
        try:
            arguments = open(name, "rb").read()
        except OSError:
            continue  # it has just ended
        if arguments not in known:
            known.add(arguments)
            print(arguments, flush=True)
"""

VISIT = """
import ssl, sys, urllib.request

class Redirects(urllib.request.HTTPRedirectHandler):
    def redirect_request(self, request, answer, status, text, headers, address):
        global reached
        reached = address
        return super().redirect_request(request, answer, status, text, headers, address)

reached = sys.argv[1]
browser = urllib.request.build_opener(
    Redirects, urllib.request.HTTPCookieProcessor(),
    urllib.request.HTTPSHandler(context=ssl._create_unverified_context()))
try:
    browser.open(reached)
except OSError:
    pass
print(reached)
"""


class Onlooker:
    """Reads the arguments of all programs, from construction to `close()`."""

    def __init__(self, file):
        self._file = file
        with file.open("wb") as seen:
            self._process = subprocess.Popen([*_RUN, WATCH], stdout=seen)
        processes.wait_until(lambda: file.stat().st_size, "he sees something")

    def find(self, secrets):
        """Those that he has seen."""
        seen = self._file.read_text()
        return [secret for secret in secrets if len(secret) >= 8 and secret in seen]  # else some number is like it

    def close(self):
        self._process.kill()
        self._process.wait()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()


def visit(address):
    """By his browser, as far as that is sent. Returns the last address, whether he got an answer there or not."""
    return subprocess.run([*_RUN, VISIT, address], stdout=subprocess.PIPE, text=True, check=True).stdout.strip()
