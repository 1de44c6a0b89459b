"""The setup program, run by itself, by the remote control and by people."""

import os
import shutil
import signal
import subprocess
import time

from desktop import Desktop
from installing import BUILD, InstallingTest, end_disk_at
from processes import be_patient, processes_with, wait_until


class Setup(InstallingTest):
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

    def test_an_installation_that_has_moved_to_another_disk_is_updated_and_removed(self):
        self.install()
        disk = self.home / "disk"
        self.installation.rename(disk)
        self.installation.symlink_to(disk)
        # Like most file systems of other makers, it can't exchange two folders.
        self.environment |= {"LD_PRELOAD": str(BUILD.parent / "lib/libplain_renames.so"),
                             "ASAN_OPTIONS": "verify_asan_link_order=0"}
        self.publish("2.0")
        self.start()
        self.wait_for_note("2.0 runs")

        own_folder = self.folder / "own"
        own_folder.mkdir()
        copied = shutil.copy(disk / "Update", own_folder)
        self.assertEqual(self.run_program(copied, "uninstall"), 1)
        self.assertTrue(own_folder.exists())
        self.assertEqual(self.run_program(self.installation / "Update", "uninstall"), 0)
        self.assertFalse(disk.exists() or self.installation.is_symlink())

    def test_what_else_lies_with_an_installation_behind_a_link_stays_there(self):
        self.install()
        disk = self.home / "disk"
        self.installation.rename(disk)
        self.installation.symlink_to(disk)
        (disk / "photos").mkdir()
        self.install("2.0")
        self.assertTrue((disk / "photos").exists())
        self.assertEqual([file.name for file in self.installation.parent.glob("MorvaneTalk*")], ["MorvaneTalk"])

        shutil.rmtree(self.installation)
        self.installation.symlink_to(disk)
        self.assertEqual(self.run_program(self.installation / "Update", "uninstall"), 0)
        self.assertEqual([file.name for file in disk.iterdir()], ["photos"])
        self.assertFalse(self.installation.is_symlink())

    def test_a_silent_setup_exchanges_a_running_program_and_starts_it_again(self):
        self.install()
        self.start()
        self.wait_for_note("1.0 runs")
        # Whoever has started it is ended by it, and hears nothing more of what it says.
        setup = subprocess.Popen([self.make_setup("2.0"), "/SILENT"], env=self.environment | {"QT_DEBUG_PLUGINS": "1"},
                                 stderr=subprocess.PIPE)
        setup.stderr.close()
        self.assertEqual(setup.wait(be_patient(60)), 0)
        self.wait_for_note("2.0 runs")
        self.assertEqual(self.assert_whole(), "2.0")
        self.assertEqual([*self.installation.parent.glob("MorvaneTalk*")], [self.installation])

    def make_setup_with_remote_control(self, version, can_start=True):
        program = self.make_program(version)
        if not can_start:
            (program / "Morvane-Talk").write_text("#!/bin/sh\nexit 3\n")
        remote = program / "qz_remote/qz_remote"
        remote.parent.mkdir()
        shutil.copy(BUILD / "self_updating", remote)
        return self.releases.make_setup(BUILD / "MorvaneTalk-Setup", program, self.folder / f"setup-{version}")

    def install_and_start_remote_control(self):
        self.assertEqual(self.run_program(self.make_setup_with_remote_control("1.0"), "/SILENT"), 0)
        self.started.append(
            subprocess.Popen([self.installation / "current/qz_remote/qz_remote"], env=self.environment))
        self.wait_for_note("runs")

    def test_a_silent_setup_starts_the_remote_control_again_also_from_before_an_update(self):
        self.install_and_start_remote_control()
        # An update exchanges the folders below it.
        (self.installation / "current").rename(self.installation / "next")
        shutil.copytree(self.installation / "next", self.installation / "current")
        self.assertEqual(self.run_program(self.make_setup_with_remote_control("2.0"), "/SILENT"), 0)
        self.wait_for_note("runs")

    def test_a_silent_setup_starts_the_remote_control_again_that_has_made_way_for_it(self):
        """Also when it brings no new version."""
        self.install_and_start_remote_control()
        for version, can_start in (("2.0", False), ("3.0", True)):
            new_setup = self.make_setup_with_remote_control(version, can_start)
            setup = subprocess.Popen([new_setup, "/SILENT"], env=self.environment)
            wait_until(lambda: [*self.installation.parent.glob("MorvaneTalk-Setup-*/*")], "the setup unpacks it")
            for remote in processes_with(self.installation / "current/qz_remote/qz_remote"):
                os.kill(remote, signal.SIGKILL)
            self.assertEqual(setup.wait(be_patient(60)), 0 if can_start else 1)
            self.wait_for_note("runs")

    def test_a_silent_setup_leaves_a_messenger_alone_that_its_user_closes_meanwhile(self):
        self.install()
        self.start()
        self.wait_for_note("1.0 runs")
        setup = subprocess.Popen([self.make_setup("2.0"), "/SILENT"], env=self.environment)
        wait_until(lambda: [*self.installation.parent.glob("MorvaneTalk-Setup-*/*")], "the setup unpacks it")
        for messenger in processes_with(self.installation / "current/Morvane-Talk"):
            os.kill(messenger, signal.SIGKILL)
        self.assertEqual(setup.wait(be_patient(60)), 0)
        self.assertEqual((self.assert_whole(), self.list_programs()), ("2.0", []))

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
            self.assertEqual(setup.wait(be_patient(20)), exit_code)
            self.assertEqual(self.assert_whole(), "1.0")

        setup = self.enterContext(subprocess.Popen([new_setup], env=self.environment))
        answer(question, "Return")
        desktop.wait_for_window(in_the_way)
        self.kill_programs()
        answer(in_the_way, "Return")
        self.assertEqual(setup.wait(be_patient(20)), 0)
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
        self.assertEqual(setup.wait(be_patient(20)), 1)

    def test_a_setup_says_that_it_has_no_room(self):
        desktop = self.enterContext(Desktop())
        setup = self.enterContext(subprocess.Popen(
            [self.make_setup("1.0")], env=self.environment | desktop.environment, preexec_fn=end_disk_at(0)))
        error = desktop.wait_for_window("MorvaneTalk 설치 오류")
        desktop.run("xdotool", "windowactivate", "--sync", error, "key", "Return")
        self.assertEqual(setup.wait(be_patient(20)), 1)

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
        self.assertEqual([*self.installation.parent.glob("MorvaneTalk*")], [self.installation])
