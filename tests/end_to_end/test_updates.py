import json
import shutil
from pathlib import Path

from fixture import EndToEndTest
from other_user import Onlooker
from processes import command_line_of, processes_with, wait_until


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

    def test_a_click_brings_the_new_version_with_its_user_signed_in(self):
        messenger = self.start_messenger(desktop=self.desktop)
        page = self.page_of(messenger, "1.0.0")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.publish()
        page.ask("SetCredential", userId="hana", autoLogin=False)
        page.run("WindowsBridge.postMessage(JSON.stringify({ action: 'checkForUpdate' }))")
        page.wait_for("!document.querySelector('#update').hidden")
        page.run("document.querySelector('#update button').click()")
        self.assertEqual(messenger.process.wait(20), 0)

        page = self.page_of(messenger, "1.1.0")
        page.wait_for_view("main")
        self.assertEqual((self.current / "version").read_text(), "1.1.0")
        (process,) = processes_with(self.program)
        variables = Path(f"/proc/{process}/environ").read_bytes().split(b"\0")
        self.assertNotIn(b"DOMPasteAllowed", b"".join(variables))

    def test_a_link_that_is_clicked_meanwhile_reaches_the_new_version_and_signs_nobody_out(self):
        messenger = self.start_messenger(desktop=self.desktop)
        page = self.page_of(messenger, "1.0.0")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.publish()
        page.run("WindowsBridge.postMessage(JSON.stringify({ action: 'applyUpdate' }))")
        self.assertEqual(messenger.process.wait(20), 0)
        # The first click starts the old version, the second one the new one before the updater is through with it.
        clicks = [self.start_messenger("varnetalk://open?t=1", desktop=self.desktop)]
        wait_until(lambda: (self.current / "version").read_text() == "1.1.0", "the versions are exchanged")
        clicks.append(self.start_messenger("varnetalk://open?t=2", desktop=self.desktop))
        self.assertEqual([click.process.wait(20) for click in clicks], [0, 0])

        self.page_of(messenger, "1.1.0").wait_for_view("main")
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the link arrives")

    def test_applies_a_downloaded_package_without_a_network(self):
        packages = self.current.parent / "packages"
        packages.mkdir()
        shutil.copy2(self.publish(), packages)
        (self.current / "update.json").write_text(json.dumps(
            self.releases.settings | {"updateUrl": "https://localhost:1/", "policyUrl": "https://localhost:1/policy"}))
        ticket = "ticket-of-the-portal"
        messenger = self.start_messenger(f"varnetalk://open?t={ticket}", desktop=self.desktop)
        wait_until(lambda: processes_with(self.program) and ticket.encode() not in command_line_of(messenger.process.pid),
                   "it has hidden the link")
        onlooker = self.keep(Onlooker(self.folder / "seen"))
        self.assertEqual(messenger.process.wait(20), 0)
        self.page_of(messenger, "1.1.0")
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the link arrives")
        self.assertEqual(onlooker.find([ticket]), [])

    def test_ends_below_the_minimum_version_when_there_is_no_package(self):
        self.releases.policy["minSupportedVersion"] = "2.0"
        messenger = self.start_messenger(desktop=self.desktop)
        notice = self.desktop.wait_for_window("MorvaneTalk - 업데이트 필요")
        self.desktop.run("xdotool", "windowactivate", "--sync", notice, "key", "Return")
        self.assertEqual(messenger.process.wait(20), 0)
