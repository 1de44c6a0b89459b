"""What the tests of setup program, updater and updates have in common. A small program is in the messenger's place."""

import contextlib
import filecmp
import json
import os
import random
import resource
import shutil
import signal
import subprocess
import tempfile
import time
import unittest
from pathlib import Path

from processes import wait_until
from trial.organisation import Organisation
from trial.releases import public_key, sign

BUILD = Path(os.environ["MORVANE_BUILD"]) / "bin"


def lose_library(program):
    """It can't start any more: it needs one that this machine hasn't got."""
    program.write_bytes(program.read_bytes().replace(b"libplatform_update.so", b"libplatform_absent.so"))


def end_disk_at(size):
    """For the start of a program. A limit for the size of files: writing fails as at the end of the disk."""
    def prepare():
        signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
        resource.setrlimit(resource.RLIMIT_FSIZE, (size, size))
    return prepare


class InstallingTest(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory(prefix="morvane")))
        self.organisation = self.enterContext(Organisation(self.folder / "organisation", people=50, chats=2))
        self.releases = self.organisation.releases
        self.home = self.folder / "home"
        self.installation = self.home / ".local/share/MorvaneTalk"
        self.notes = self.home / "notes"
        self.home.mkdir(mode=0o700)
        self.environment = {
            "PATH": os.environ["PATH"], "HOME": str(self.home), "LANG": "C.UTF-8", "XDG_RUNTIME_DIR": str(self.home),
            "QT_QPA_PLATFORM": "offscreen",
            "SSL_CERT_FILE": str(self.organisation.authority.certificate)}
        self.started = []
        self.addCleanup(self.kill_programs)

    def make_program(self, version, key=None):
        """The folder with all that belongs to this version, which trusts the key, else that of the organisation."""
        key = key or self.releases.key
        program = self.folder / "versions" / version
        program.mkdir(parents=True)
        shutil.copy(BUILD / "self_updating", program / "Morvane-Talk")
        shutil.copy(BUILD / "Update", program)
        sign(program / "Update", key)
        (program / "version").write_text(version)
        (program / "update.json").write_text(json.dumps(self.releases.settings | {"publicKey": public_key(key)}))
        (program / "html").mkdir()
        (program / "html/page.html").write_bytes(version.encode() + random.randbytes(3 << 20))
        return program

    def publish(self, version, **how):
        return self.releases.publish(self.make_program(version), version, **how)

    def make_setup(self, version):
        return self.releases.make_setup(
            BUILD / "MorvaneTalk-Setup", self.make_program(version), self.folder / f"setup-{version}")

    def install(self, version="1.0"):
        how = "/SILENT", "/SUPPRESSMSGBOXES", "/NORESTART", "/CLOSEAPPLICATIONS"  # as the remote control starts it
        self.assertEqual(self.run_program(self.make_setup(version), *how), 0)
        self.assertEqual(self.read_notes(), [f"{version} --after-install"])

    def run_program(self, *command, **how):
        return subprocess.run([*map(str, command)], env=self.environment, timeout=60, **how).returncode

    def start(self, *arguments, **how):
        self.started.append(
            subprocess.Popen([self.installation / "current/Morvane-Talk", *arguments], env=self.environment, **how))

    def read_notes(self):
        """What programs have noted since the last time."""
        notes = self.notes.read_text().splitlines() if self.notes.exists() else []
        self.notes.unlink(missing_ok=True)
        return notes

    def wait_for_note(self, note):
        wait_until(lambda: self.notes.exists() and note in self.notes.read_text().splitlines(), note)
        return self.read_notes()

    def list_programs(self):
        """Those that run from this home folder."""
        found = []
        for link in Path("/proc").glob("[0-9]*/exe"):
            try:
                if str(link.readlink()).startswith(str(self.home.resolve())):
                    found.append(int(link.parent.name))
            except OSError:
                continue  # it has just ended
        return found

    def kill_programs(self):
        while found := self.list_programs():
            for process_id in found:
                with contextlib.suppress(ProcessLookupError):
                    os.kill(process_id, signal.SIGKILL)
            time.sleep(0.01)
        for process in self.started:
            process.wait()
        self.started.clear()

    def read_version(self, folder):
        with contextlib.suppress(FileNotFoundError):
            return (self.installation / folder / "version").read_text()

    def list_packages(self):
        return {file.name for file in (self.installation / "packages").iterdir()} - {"refused"}

    def assert_whole(self):
        """The program in its place is one of the versions, to the last byte. Returns which."""
        version = self.read_version("current")
        original = self.folder / "versions" / version
        files = [str(file.relative_to(original)) for file in original.rglob("*") if file.is_file()]
        _, different, missing = filecmp.cmpfiles(original, self.installation / "current", files, shallow=False)
        self.assertEqual((different, missing), ([], []), version)
        return version
