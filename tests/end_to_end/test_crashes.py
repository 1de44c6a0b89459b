import ctypes
import json
import os
from pathlib import Path
from signal import SIGHUP, SIGUSR1, SIGUSR2

from fixture import EndToEndTest
from installation import PROGRAM
from processes import be_patient, wait_until

# What CrashOnSignal.cpp does then.
NULL_POINTER, STACK_OVERFLOW, ABORT = SIGUSR1, SIGUSR2, SIGHUP


def find_ui_thread(process_id):
    return process_id


def find_worker(process_id):
    """One of the program's own: libraries give theirs other names."""
    names = Path(f"/proc/{process_id}/task").glob("*/comm")
    return next(int(name.parent.name) for name in names
                if name.read_text().strip() == PROGRAM and int(name.parent.name) != process_id)


class Crashes(EndToEndTest):
    def setUp(self):
        super().setUp()
        self.installation.variables |= {
            "LD_PRELOAD": f"{os.environ['MORVANE_BUILD']}/lib/libcrash_on_signal.so",
            "ASAN_OPTIONS": "verify_asan_link_order=0"}
        self.buffer = self.installation.home / ".config/MorvaneTalk/diag/crash-buffer.jsonl"

    def sign_in(self):
        messenger = self.start_messenger()
        with messenger.page() as page:
            page.sign_in("hana")
            page.wait_for_view("main")
        return messenger

    def crash(self, messenger, how, find_thread):
        """The error types that stand on the disk then."""
        messenger.was_killed = True
        process_id = messenger.process.pid
        self.assertEqual(ctypes.CDLL(None).tgkill(process_id, find_thread(process_id), how), 0)
        self.assertNotEqual(messenger.process.wait(be_patient(60)), 0)
        return [json.loads(line)["errorType"] for line in self.buffer.read_text().splitlines() if line]

    def wait_for_reports(self, count):
        wait_until(lambda: len(self.organisation.crashes) == count and not self.buffer.exists(), "the report arrives")

    def test_each_crash_is_reported_after_the_next_sign_in(self):
        crashes = [(NULL_POINTER, find_ui_thread, "EXCEPTION_ACCESS_VIOLATION"),
                   (STACK_OVERFLOW, find_ui_thread, "EXCEPTION_STACK_OVERFLOW"),
                   (ABORT, find_ui_thread, "EXCEPTION_UNKNOWN"),
                   (NULL_POINTER, find_worker, "EXCEPTION_ACCESS_VIOLATION"),
                   (ABORT, find_worker, "EXCEPTION_UNKNOWN")]
        messenger = self.sign_in()
        for number, (how, find_thread, error_type) in enumerate(crashes, 1):
            with self.subTest(how=how, thread=find_thread.__name__):
                self.assertEqual(self.crash(messenger, how, find_thread), [error_type])
                messenger = self.sign_in()
                self.wait_for_reports(number)
                report = self.organisation.crashes[-1]
                self.assertEqual((report["errorType"], report["source"]), (error_type, "CLIENT_AUTO"))
                self.assertEqual(json.loads(report["context"])["crashUser"], "u1")
                self.assertIn("libcrash_on_signal.so+0x", report["stackTrace"])

    def test_report_comes_again_when_the_program_was_killed_before_the_answer(self):
        self.crash(self.sign_in(), NULL_POINTER, find_ui_thread)
        self.organisation.faults = {"rest": {"/api/diag/report": "silence"}}
        messenger = self.sign_in()
        wait_until(lambda: "POST /api/diag/report" in self.organisation.heard, "the report is sent")
        messenger.kill()
        self.organisation.faults = {}
        self.sign_in()
        self.wait_for_reports(1)
