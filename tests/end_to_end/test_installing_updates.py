"""An installed program brings itself up to date when it starts."""

import random
import shutil
import time

from installing import BUILD, InstallingTest, end_disk_at, lose_library
from processes import wait_until
from trial.releases import make_key
from trial.web import Answer


class Updates(InstallingTest):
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

    def test_a_package_that_the_disk_has_no_room_for_is_not_fetched(self):
        self.install()
        package = self.publish("2.0").read_bytes()
        self.organisation.web.serve("/releases/linux/Morvane", lambda _: Answer(body=package, is_stuck=True))
        self.start(preexec_fn=end_disk_at(len(package) - 1))
        # Whoever goes on until the disk is full hears nothing more from half the package on.
        self.assertRegex(self.wait_for_note("1.0 runs")[0], "^error .*writ")

    def test_a_full_disk_leaves_the_old_version_running_and_no_rest(self):
        self.install()
        package = self.publish("2.0")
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
        remote = program / "qz_remote/qz_remote"
        remote.parent.mkdir()
        package = self.installation / "packages/MorvaneTalk-2.0-full.nupkg"
        for broken in (program / "Morvane-Talk", remote):
            with self.subTest(broken.name):
                for file in (program / "Morvane-Talk", remote):
                    shutil.copy(BUILD / "self_updating", file)
                lose_library(broken)
                self.releases.publish(program, "2.0")
                self.start()
                self.assertRegex(self.wait_for_note("1.0 runs")[-2], "^error .*can't start here")
                self.kill_programs()
                package.unlink()

        # Starts until it lies in its place.
        remote.write_text('#!/bin/sh\n[ "${0%/next/*}" != "$0" ]\n')
        self.releases.publish(program, "2.0")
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
