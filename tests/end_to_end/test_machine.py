from fixture import EndToEndTest
from logind import Logind
from processes import wait_until


class Machine(EndToEndTest):
    """What happens to the machine while somebody is signed in."""

    def setUp(self):
        super().setUp()
        self.logind = self.keep(Logind())
        self.installation.variables |= self.logind.environment
        with self.installation.program.with_name("app.ini").open("a") as settings:
            settings.write("[dev]\nsessionLog=1\n")
        self.messenger = self.start_messenger()
        self.page = self.keep(self.messenger.page())
        self.page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        self.assertEqual(self.page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.page.run("events = []; addEventListener('message', ({ data }) => events.push(data.event))")

    def session_log(self):
        [log] = (self.installation.home / ".config/MorvaneTalk/log").glob("session_*.log")
        return log.read_text()

    def test_notices_after_sleep_that_the_line_is_dead_and_comes_back(self):
        self.logind.tell("sleep")
        self.organisation.faults = {"kel": "mute"}
        self.logind.tell("wake")
        self.page.wait_for("events.includes('kelDisconnected')")  # by itself it would notice after a minute
        self.organisation.faults = {}
        wait_until(lambda: self.organisation.heard.count("HI u1") == 2, "it signs in again")

    def test_notes_what_happens_to_the_desktops_session(self):
        for event, line in {
            "sleep": "절전 진입", "wake": "절전 복귀(자동)", "lock": "화면 잠금", "unlock": "잠금 해제",
            "leave": "콘솔 세션 분리", "return": "콘솔 세션 연결",
        }.items():
            self.logind.tell(event)
            wait_until(lambda: f"[System] {line}\n" in self.session_log(), line)

    def test_signs_off_before_the_machine_shuts_down(self):
        self.logind.tell("shutdown")
        self.assertIn("[App] 시스템 종료/재시작", self.session_log())
        self.assertIn("OS_SHUTDOWN", self.session_log())
        self.page.wait_for("events.includes('kelDisconnected')")

    def test_comes_back_when_the_shutdown_is_called_off(self):
        self.logind.tell("shutdown")
        self.logind.tell("stay")
        wait_until(lambda: self.organisation.heard.count("HI u1") == 2, "it signs in again")
        self.logind.tell("shutdown")  # waits for the program, as before
        self.assertEqual(self.session_log().count("OS_SHUTDOWN"), 2)

    def test_signs_off_when_the_program_ends(self):
        self.assertEqual(self.messenger.stop(), 0)
        self.assertIn("APP_EXIT", self.session_log())
