"""Setup program, updater and updates, with a small program in the messenger's place."""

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

from desktop import Desktop
from processes import wait_until
from trial.organisation import Organisation
from trial.releases import make_key, public_key, sign
from trial.web import Answer

BUILD = Path(os.environ["MORVANE_BUILD"]) / "bin"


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

    def test_a_program_is_installed_updated_and_removed(self):
        self.assertEqual(self.run_program(self.make_setup("1.0")), 0)
        self.assertEqual(self.wait_for_note("1.0 runs --first-run"), ["1.0 --after-install", "1.0 runs --first-run"])
        menu_entry = self.home / ".local/share/applications/MorvaneTalk.desktop"
        self.assertIn(f"Exec={self.installation}/current/Morvane-Talk %u", menu_entry.read_text())
        self.kill_programs()

        self.publish("1.2")
        self.publish("1.10")
        self.start("--a", "b c")
        self.assertEqual(self.wait_for_note("1.10 runs --a b c"), ["1.10 --after-update"] * 2 + ["1.10 runs --a b c"])
        self.assertEqual(self.assert_whole(), "1.10")
        self.assertEqual(self.list_packages(), {"MorvaneTalk-1.0-full.nupkg", "MorvaneTalk-1.10-full.nupkg"})

        self.assertEqual(self.run_program(self.installation / "Update", "uninstall"), 0)
        self.assertEqual(self.read_notes(), ["1.10 --before-uninstall"])
        self.assertEqual((self.list_programs(), self.installation.exists(), menu_entry.exists()), ([], False, False))

    def test_removing_the_program_leaves_the_data_that_lie_beside_it(self):
        self.environment["XDG_CONFIG_HOME"] = self.environment["XDG_DATA_HOME"] = str(self.installation.parent)
        self.install()
        chats = self.installation / "chats.db"
        chats.write_text("kept", encoding="utf-8")
        self.assertEqual(self.run_program(self.installation / "Update", "uninstall"), 0)
        self.assertEqual(list(self.installation.iterdir()), [chats])

    def test_a_setup_starts_nothing_from_the_folder_for_temporary_files(self):
        self.environment["TMPDIR"] = "/proc"  # no program can be put there, as none starts from one that is "noexec"
        self.install()

    def test_a_home_folder_behind_a_link_is_like_any_other(self):
        self.home.rename(self.folder / "disk")
        self.home.symlink_to(self.folder / "disk")
        self.environment["XDG_RUNTIME_DIR"] = str(self.folder / "disk")
        self.install()
        self.start()
        self.wait_for_note("1.0 runs")
        self.assertEqual(self.run_program(self.make_setup("2.0"), "/SILENT"), 0)
        self.wait_for_note("2.0 runs")
        self.kill_programs()

        self.publish("3.0")
        self.start()
        self.wait_for_note("3.0 runs")
        self.assertEqual(self.run_program(self.installation / "Update", "uninstall"), 0)
        self.assertFalse(self.installation.exists())

    def test_a_file_system_that_cannot_exchange_folders_is_enough(self):
        self.environment |= {"LD_PRELOAD": str(BUILD.parent / "lib/libplain_renames.so"),
                             "ASAN_OPTIONS": "verify_asan_link_order=0"}
        self.install()
        for version in ("2.0", "3.0"):
            self.publish(version)
            self.start()
            self.wait_for_note(f"{version} runs")
            self.kill_programs()
            self.assertEqual(self.assert_whole(), version)
            # As if the updater had been killed before its last step.
            (self.installation / "next").rename(self.installation / "current.old")
        self.assertEqual(self.run_program(self.make_setup("4.0"), "/SILENT"), 0)
        self.assertEqual(self.assert_whole(), "4.0")

    def test_a_release_that_cannot_be_had_leaves_the_old_version_running(self):
        self.install()
        other_key = self.folder / "other-key.pem"
        make_key(other_key)

        def change_byte(package):
            contents = bytearray(package.read_bytes())
            contents[len(contents) // 2] ^= 1
            package.write_bytes(contents)

        def answer(answer):
            self.organisation.web.serve("/releases/linux/", lambda _: answer)

        old_package = self.publish("0.9").read_bytes()
        package = self.publish("2.0")
        good_package = package.read_bytes()
        serve = self.releases._serve
        faults = {
            "a changed byte": lambda: change_byte(package),
            "another key": lambda: self.releases.publish(self.folder / "versions/2.0", "2.0", key=other_key),
            "an old package under a newer name": lambda: package.write_bytes(old_package),
            "a server that is ill": lambda: answer(Answer(503, b'{"releases":[]}')),
            "a page in place of the feed": lambda: answer(Answer(200, b"<html>")),
            "a silent server": lambda: self.organisation.web.serve(
                "/releases/linux/", lambda _: time.sleep(25) or Answer(503)),
            "half a package": lambda: self.organisation.web.serve("/releases/linux/Morvane", lambda _: Answer(
                body=good_package, is_cut_short=True)),
        }
        for fault, bring_about in faults.items():
            with self.subTest(fault):
                bring_about()
                self.start()
                notes = self.wait_for_note("1.0 runs")
                self.assertRegex(notes[0], "^error ")
                self.assertEqual(self.assert_whole(), "1.0")
                self.assertEqual(self.list_packages(), {"MorvaneTalk-1.0-full.nupkg"})
            self.kill_programs()
            package.write_bytes(good_package)
            self.organisation.web.serve("/releases/linux/", serve)
        self.organisation.web.stop_serving("/releases/linux/Morvane")
        self.start()
        self.wait_for_note("2.0 runs")

    def test_a_release_can_bring_the_next_key(self):
        self.install()
        next_key = self.folder / "next-key.pem"
        make_key(next_key)
        self.releases.publish(self.make_program("2.0", next_key), "2.0")
        self.start()
        self.wait_for_note("2.0 runs")
        self.kill_programs()

        program = self.make_program("3.0", next_key)
        self.releases.publish(program, "3.0")
        self.start()
        self.assertRegex(self.wait_for_note("2.0 runs")[0], "^error ")
        self.kill_programs()
        self.releases.publish(program, "3.0", key=next_key)
        self.start()
        self.wait_for_note("3.0 runs")

    def test_who_missed_a_change_of_keys_takes_the_release_that_brings_the_next_one(self):
        self.install()
        next_key = self.folder / "next-key.pem"
        make_key(next_key)
        self.releases.publish(self.make_program("2.0", next_key), "2.0")
        self.releases.publish(self.make_program("3.0", next_key), "3.0", key=next_key)
        for running in ("1.0", "3.0"):
            self.start()
            self.wait_for_note(f"{running} runs")
            self.kill_programs()

    def test_a_full_disk_leaves_the_old_version_running_and_no_rest(self):
        """A limit for the size of files stands in for the end of the disk: writing fails in the same way."""
        self.install()
        package = self.publish("2.0")

        def end_disk_at(size):
            def prepare():
                signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
                resource.setrlimit(resource.RLIMIT_FSIZE, (size, size))
            return prepare

        self.start(preexec_fn=end_disk_at(1 << 20))
        self.assertRegex(self.wait_for_note("1.0 runs")[0], "^error ")
        self.kill_programs()
        self.assertEqual(self.list_packages(), {"MorvaneTalk-1.0-full.nupkg"})

        shutil.copy(package, self.installation / "packages")
        self.start(preexec_fn=end_disk_at(1 << 20))
        self.assertRegex(self.wait_for_note("1.0 runs")[0], "^error ")
        self.kill_programs()
        self.assertFalse((self.installation / "next").exists())
        self.assertEqual(self.assert_whole(), "1.0")

        self.releases.offered.clear()
        self.start()
        self.wait_for_note("2.0 runs")

    def test_a_version_that_cannot_start_here_makes_way_for_the_one_before(self):
        self.install()
        program = self.make_program("2.0")
        binary = (program / "Morvane-Talk").read_bytes()
        (program / "Morvane-Talk").write_bytes(binary.replace(b"libplatform_update.so", b"libplatform_absent.so"))
        self.releases.publish(program, "2.0")
        self.start()
        self.assertRegex(self.wait_for_note("1.0 runs")[0], "^error .*can't start here")
        self.kill_programs()

        # Starts until it lies in its place.
        (program / "Morvane-Talk").write_text('#!/bin/sh\n[ "${0%/next/*}" != "$0" ]\n')
        self.releases.publish(program, "2.0")
        (self.installation / "packages/MorvaneTalk-2.0-full.nupkg").unlink()
        self.start()
        wait_until(
            lambda: not (self.installation / "next").exists() and self.list_programs(), "the exchange is undone", 60)
        self.assertEqual(self.assert_whole(), "1.0")

    def test_whenever_it_is_killed_a_whole_version_starts(self):
        self.install()
        self.publish("2")
        newest, started = 2, time.monotonic()
        self.start()
        self.wait_for_note("2 runs")
        duration = time.monotonic() - started
        self.kill_programs()

        chance = random.Random(7)
        exchanged = 0
        for _ in range(30):
            if self.assert_whole() == str(newest):
                exchanged += 1
                newest += 1
                self.publish(str(newest))
            self.start()
            time.sleep(chance.uniform(0, duration))
            self.kill_programs()
            self.assert_whole()
        self.assertGreater(exchanged, 3)
        self.start()
        self.wait_for_note(f"{newest} runs")

    def test_of_two_starts_at_once_one_runs_the_new_version(self):
        self.install()
        for version in ("2.0", "3.0", "4.0", "5.0"):
            self.publish(version)
            self.start("first")
            if version != "2.0":  # the old version starts once more, and the new one takes its place meanwhile
                wait_until(lambda: self.read_version("next") == version, "it is unpacked")
            self.start("second")
            wait_until(lambda: self.notes.exists() and f"{version} runs" in self.notes.read_text(), version)
            time.sleep(1)
            running = [note for note in self.read_notes() if "runs" in note]
            self.assertEqual(len(running), 1, running)
            self.assertEqual(self.assert_whole(), version)
            self.kill_programs()

    def test_a_silent_setup_exchanges_a_running_program_and_starts_it_again(self):
        self.install()
        self.start()
        self.wait_for_note("1.0 runs")
        # Whoever has started it is ended by it, and hears nothing more of what it says.
        setup = subprocess.Popen([self.make_setup("2.0"), "/SILENT"], env=self.environment | {"QT_DEBUG_PLUGINS": "1"},
                                 stderr=subprocess.PIPE)
        setup.stderr.close()
        self.assertEqual(setup.wait(60), 0)
        self.wait_for_note("2.0 runs")
        self.assertEqual(self.assert_whole(), "2.0")
        self.assertEqual([file.name for file in self.installation.parent.iterdir() if "_uninst_" in file.name], [])

    def test_a_silent_setup_starts_the_remote_control_again_also_from_before_an_update(self):
        for version in ("1.0", "2.0"):
            program = self.make_program(version)
            remote = program / "qz_remote/qz_remote"
            remote.parent.mkdir()
            shutil.copy(BUILD / "self_updating", remote)
            setup = self.releases.make_setup(BUILD / "MorvaneTalk-Setup", program, self.folder / f"setup-{version}")
            self.assertEqual(self.run_program(setup, "/SILENT"), 0)
            if version == "1.0":
                remote = self.installation / "current/qz_remote/qz_remote"
                self.started.append(subprocess.Popen([remote], env=self.environment))
                self.wait_for_note("runs")
                # An update exchanges the folders below it.
                (self.installation / "current").rename(self.installation / "next")
                shutil.copytree(self.installation / "next", self.installation / "current")
        self.wait_for_note("runs")

    def test_a_new_installation_keeps_what_the_program_has_stored_beside_itself(self):
        self.install()
        stored = [self.installation / name for name in ("WebView2/Default/login", "update.log")]
        stored[0].parent.mkdir(parents=True)
        for file in stored:
            file.write_text("kim")
        self.assertEqual(self.run_program(self.make_setup("2.0"), "/SILENT"), 0)
        self.assertEqual((self.assert_whole(), [file.read_text() for file in stored]), ("2.0", ["kim", "kim"]))
        self.assertFalse((self.installation / "packages/MorvaneTalk-1.0-full.nupkg").exists())

    def test_a_setup_that_fails_leaves_the_old_installation_as_it_was(self):
        self.install()
        damaged = self.make_setup("2.0")
        contents = bytearray(damaged.read_bytes())
        contents[-100_000] ^= 1
        damaged.write_bytes(contents)

        program = self.make_program("3.0")
        (program / "Morvane-Talk").write_text("#!/bin/sh\nexit 3\n")
        cannot_start = self.releases.make_setup(BUILD / "MorvaneTalk-Setup", program, self.folder / "setup")

        for setup in (damaged, cannot_start):
            with self.subTest(setup.name):
                self.start()
                self.wait_for_note("1.0 runs")
                self.assertEqual(self.run_program(setup, "/SILENT"), 1)
                self.assertEqual(self.assert_whole(), "1.0")
                wait_until(self.list_programs, "it runs again, or still")
                self.kill_programs()
                self.read_notes()

        user = subprocess.Popen(["sleep", "100"], cwd=self.installation / "current/html")
        self.addCleanup(user.wait)
        self.addCleanup(user.kill)
        self.start()
        self.wait_for_note("1.0 runs")
        self.assertEqual(self.run_program(self.make_setup("4.0"), "/SILENT"), 1)
        self.wait_for_note("1.0 runs")
        self.assertEqual(self.assert_whole(), "1.0")

    def test_a_setup_asks_before_it_installs_anew_and_names_who_is_in_its_way(self):
        self.install()
        desktop = self.enterContext(Desktop())
        self.environment = self.environment | desktop.environment
        self.start()
        self.wait_for_note("1.0 runs")
        new_setup = self.make_setup("2.0")
        question, in_the_way = "MorvaneTalk 설치", "MorvaneTalk 설치 오류"

        def answer(title, key):
            window = desktop.wait_for_window(title)
            desktop.run("xdotool", "windowactivate", "--sync", window, "key", key)
            wait_until(lambda: desktop.visible_window(title) != window, "it has gone")

        for keys, exit_code in (["Escape"], 0), (["Return", "Escape"], 1):
            setup = self.enterContext(subprocess.Popen([new_setup], env=self.environment))
            for title, key in zip((question, in_the_way), keys):
                answer(title, key)
            self.assertEqual(setup.wait(20), exit_code)
            self.assertEqual(self.assert_whole(), "1.0")

        setup = self.enterContext(subprocess.Popen([new_setup], env=self.environment))
        answer(question, "Return")
        desktop.wait_for_window(in_the_way)
        self.kill_programs()
        answer(in_the_way, "Return")
        self.assertEqual(setup.wait(20), 0)
        self.wait_for_note("2.0 runs --first-run")
        self.kill_programs()

        program = self.make_program("3.0")
        (program / "Morvane-Talk").write_text("#!/bin/sh\nexit 3\n")
        cannot_start = self.releases.make_setup(BUILD / "MorvaneTalk-Setup", program, self.folder / "setup")
        setup = self.enterContext(subprocess.Popen([cannot_start], env=self.environment))
        answer(question, "Return")
        desktop.wait_for_window(in_the_way)
        self.assertEqual(self.assert_whole(), "2.0")
        answer(in_the_way, "Return")
        self.assertEqual(setup.wait(20), 1)

    def test_a_setup_that_was_killed_is_made_good_by_the_next_one(self):
        self.install()
        shutil.move(self.installation, f"{self.installation}_uninst_{{A}}")
        (self.installation / "packages").mkdir(parents=True)
        damaged = self.make_setup("2.0")
        with damaged.open("ab") as file:
            file.write(b"!")
        self.assertEqual(self.run_program(damaged, "/SILENT"), 1)
        self.assertEqual(self.assert_whole(), "1.0")

        (self.installation / "current").rename(self.installation / "current.old")
        self.assertEqual(self.run_program(damaged, "/SILENT"), 1)
        self.assertEqual(self.assert_whole(), "1.0")

    def test_whenever_a_setup_is_killed_a_whole_version_is_there(self):
        self.install()
        setup = self.make_setup("2.0")
        for delay in range(0, 300, 30):
            running = subprocess.Popen([setup, "/SILENT"], env=self.environment)
            wait_until(self.list_programs, "the new version is being installed")
            time.sleep(delay / 1000)
            running.kill()
            running.wait()
            self.kill_programs()
            self.assert_whole()
        self.assertEqual(self.run_program(setup, "/SILENT"), 0)
        self.assertEqual([file.name for file in self.installation.parent.iterdir() if "_uninst_" in file.name], [])
