import contextlib
import io
import json
import os
import shutil
import signal
import time
from pathlib import Path
from unittest import mock

import processes
import widgets
from fixture import EndToEndTest
from installing import lose_library
from other_user import Onlooker
from processes import be_patient, command_line_of, processes_with, wait_until
from script import release
from trial.releases import make_key
from trial.web import Answer


class Updates(EndToEndTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()
        self.releases = self.organisation.releases
        self.program = self.installation.program
        self.current = self.program.parent
        self.installation.accept_updates()
        self.publish = self.installation.publish_next_version
        self.addCleanup(self.installation.stop)

    def page_of(self, messenger, version):
        """Of the process that the program has become."""
        page = self.keep(messenger.page())
        page.wait_for(f"document.querySelector('#version')?.textContent == '버전 {version}'", 60)
        return page

    def end_by(self, page, script):
        """Once the page has said that it will."""
        page.run(f"void setTimeout(() => {script}, 100)")

    def make_company(self):
        """With what the README wants, and a web server for its releases."""
        company = self.folder / "company"
        company.mkdir()
        shutil.copy2(self.current / "app.ini", company)
        (company / "update.json").write_text(json.dumps({"updateUrl": f"{self.organisation.web.address}/company"}))
        make_key(company / "signing-key.pem")
        self.organisation.web.serve("/company/", lambda request: Answer(
            body=(company / "releases" / Path(request.path).name).read_bytes()))
        return company

    def release(self, company, program, libraries):
        """By script/release, but for what it builds. Returns what it says."""
        with (mock.patch.multiple(release, BUILD=Path(os.environ["MORVANE_BUILD"]), name_libraries=lambda *_: libraries,
                                  build=lambda target: shutil.copytree(program, target)),
              mock.patch("sys.argv", ["release", str(company)]), contextlib.redirect_stdout(io.StringIO()) as said):
            release.main()
        return said.getvalue()

    def hold_back_release(self, company):
        """There is one more, which version.json doesn't name."""
        feed = company / "releases/feed.json"
        releases = json.loads(feed.read_text())["releases"]
        feed.write_text(json.dumps(
            {"releases": releases + [{"version": "1.2.0", "file": "MorvaneTalk-1.2.0-full.nupkg"}]}))

    def test_a_click_brings_the_next_release_with_its_user_signed_in(self):
        company = self.make_company()
        self.release(company, self.current, "libc6 (>= 2.36)")
        setup = processes.start([company / "releases/MorvaneTalk-Setup.run", "/SILENT"],
                                env=self.installation.environment(self.desktop.environment))
        self.assertEqual(setup.wait(be_patient(60)), 0)
        messenger = self.start_messenger(desktop=self.desktop)
        page = self.page_of(messenger, "1.0.0")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        with self.installation.make_next_version() as program:
            said = self.release(company, program, "libc6 (>= 2.36), libnew1 | libother")
        self.assertIn("apt-get install libnew1\n", said)
        self.hold_back_release(company)
        page.ask("SetCredential", userId="hana", autoLogin=False)
        page.run("WindowsBridge.postMessage(JSON.stringify({ action: 'checkForUpdate' }))")
        page.wait_for("!document.querySelector('#update').hidden")
        self.end_by(page, "document.querySelector('#update button').click()")
        self.assertEqual(messenger.process.wait(be_patient(20)), 0)

        page = self.page_of(messenger, "1.1.0")
        page.wait_for_view("main")
        self.assertEqual((self.current / "version").read_text(), "1.1.0")
        (process,) = processes_with(self.program)
        variables = Path(f"/proc/{process}/environ").read_bytes().split(b"\0")
        self.assertNotIn(b"DOMPasteAllowed", b"".join(variables))

    def test_a_version_that_crashes_while_it_starts_makes_way_for_the_next_one(self):
        self.installation.variables["QTWEBENGINEPROCESS_PATH"] = "/nowhere"  # the web engine aborts
        messenger = self.start_messenger(desktop=self.desktop)
        messenger.was_killed = True
        self.assertLess(messenger.process.wait(be_patient(20)), 0)
        self.publish()
        self.assertEqual(self.start_messenger(desktop=self.desktop).process.wait(be_patient(20)), 0)
        wait_until(lambda: (self.current / "version").read_text() == "1.1.0", "the next version comes")

    def test_a_version_that_hangs_while_it_starts_makes_way_for_the_next_one(self):
        texts = self.folder / "texts"
        texts.mkdir()
        os.mkfifo(texts / "en-US.pak")  # the web engine waits for ever for what stands there
        self.installation.variables["QTWEBENGINE_LOCALES_PATH"] = str(texts)
        messenger = self.start_messenger(desktop=self.desktop)
        wait_until((self.current.parent / "mt_start.txt").exists, "it gets so far")
        messenger.kill()
        self.publish()
        self.assertEqual(self.start_messenger(desktop=self.desktop).process.wait(be_patient(20)), 0)
        wait_until(lambda: (self.current / "version").read_text() == "1.1.0", "the next version comes")

    def test_nobody_waits_for_an_updater_that_is_gone_or_a_new_version_that_has_crashed(self):
        for left in (["mt_swap_attempt.txt"], ["mt_swap_attempt.txt", "mt_start.txt"]):
            with self.subTest(left):
                for mark in left:
                    (self.current.parent / mark).write_text("1.0.0")
                messenger = self.start_messenger(desktop=self.desktop)
                self.desktop.wait_for_window("MorvaneTalk")  # an updater may take a minute
                self.assertEqual(messenger.stop(), 0)

    def test_a_release_that_cannot_start_here_is_fetched_once_and_costs_no_link(self):
        package = self.publish(lambda program: lose_library(program / "qz_remote/qz_remote"))
        self.releases.pause = 0.05
        messenger = self.start_messenger(desktop=self.desktop)
        wait_until(lambda: [*self.current.parent.glob("packages/*.part")], "it is being fetched")
        click = self.start_messenger("varnetalk://open?t=1", desktop=self.desktop)
        self.assertEqual(click.process.wait(be_patient(20)), 0)
        page = self.page_of(messenger, "1.0.0")
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the link arrives")

        self.end_by(page, "WindowsBridge.postMessage(JSON.stringify({ action: 'applyUpdate' }))")
        self.assertEqual(messenger.process.wait(be_patient(20)), 0)
        widgets.wait_for(self.desktop, "업데이트 적용에 실패했습니다.")
        widgets.press(self.desktop, "확인")
        self.page_of(messenger, "1.0.0")
        fetched = [request for request in self.organisation.heard if request.endswith(package.name)]
        self.assertEqual(len(fetched), 1)

    def test_a_silent_setup_keeps_its_user_signed_in(self):
        messenger = self.start_messenger(desktop=self.desktop)
        page = self.page_of(messenger, "1.0.0")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        page.ask("SetCredential", userId="hana", autoLogin=False)
        setup = self.installation.start_next_setup("/SILENT", desktop=self.desktop.environment)
        self.assertEqual(messenger.process.wait(be_patient(60)), 0)
        self.assertEqual(setup.process.wait(be_patient(20)), 0)
        self.page_of(setup, "1.1.0").wait_for_view("main")

    def test_a_link_that_is_clicked_meanwhile_reaches_the_new_version_and_signs_nobody_out(self):
        messenger = self.start_messenger(desktop=self.desktop)
        page = self.page_of(messenger, "1.0.0")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.publish()
        self.end_by(page, "WindowsBridge.postMessage(JSON.stringify({ action: 'applyUpdate' }))")
        self.assertEqual(messenger.process.wait(be_patient(20)), 0)
        # The first click starts the old version, the second one the new one before the updater is through with it.
        clicks = [self.start_messenger("varnetalk://open?t=1", desktop=self.desktop)]
        wait_until(lambda: (self.current / "version").read_text() == "1.1.0", "the versions are exchanged")
        clicks.append(self.start_messenger("varnetalk://open?t=2", desktop=self.desktop))
        (slow,) = wait_until(lambda: [process for process in processes_with(self.program)
                                      if b"--started-by-updater" in command_line_of(process)], "the updater starts it", 60)
        os.kill(slow, signal.SIGSTOP)
        time.sleep(6)  # longer than clicks wait for somebody when no updater is at work
        os.kill(slow, signal.SIGCONT)
        self.assertEqual([click.process.wait(be_patient(60)) for click in clicks], [0, 0])  # until the update is through

        self.page_of(messenger, "1.1.0").wait_for_view("main")
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the link arrives")

    def test_applies_a_downloaded_package_without_a_network(self):
        packages = self.current.parent / "packages"
        packages.mkdir()
        shutil.copy2(self.publish(), packages)
        (self.current / "update.json").write_text(json.dumps(
            self.releases.settings | {"updateUrl": "https://localhost:1/", "policyUrl": "https://localhost:1/policy"}))
        ticket = f"ticket-of-{self.folder.name}"  # other runs of this test have theirs
        messenger = self.start_messenger(f"varnetalk://open?t={ticket}", desktop=self.desktop)
        hidden = bytes([*os.fsencode(self.program), 0, 0])  # while it begins, there is nothing, and then the link
        wait_until(lambda: command_line_of(messenger.process.pid).startswith(hidden), "it has hidden the link")
        onlooker = self.keep(Onlooker(self.folder / "seen"))
        self.assertEqual(messenger.process.wait(be_patient(20)), 0)
        self.page_of(messenger, "1.1.0")
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the link arrives")
        self.assertEqual(onlooker.find([ticket]), [])

    def test_ends_below_the_minimum_version_when_there_is_no_package(self):
        self.releases.policy["minSupportedVersion"] = "2.0"
        messenger = self.start_messenger(desktop=self.desktop)
        notice = self.desktop.wait_for_window("MorvaneTalk - 업데이트 필요")
        self.desktop.run("xdotool", "windowactivate", "--sync", notice, "key", "Return")
        self.assertEqual(messenger.process.wait(be_patient(20)), 0)
