import os
import re

import processes
from fixture import EndToEndTest
from installation import Installation


class Settings(EndToEndTest):
    def open_profile(self, messenger):
        page = self.keep(messenger.page())
        page.sign_in("hana")
        page.click_when_there("#me[data-user-id]")
        page.wait_for("document.querySelector('#settings') != null")
        return page

    def test_what_is_set_on_the_own_profile_holds_at_the_next_start(self):
        autostart = self.installation.home / ".config/autostart/MorvaneTalk.desktop"
        desktop = self.open_desktop()
        first = self.start_messenger(desktop=desktop)
        page = self.open_profile(first)
        page.click("#settings [name=autostart]")
        page.click("#settings [name=discreet]")
        page.run("""(() => {
            const corner = document.querySelector('#settings [name=corner]');
            corner.value = 'top-left';
            corner.dispatchEvent(new Event('change'));
        })()""")
        processes.wait_until(autostart.exists, "the desktop starts it")
        entry = autostart.read_text()
        self.assertIn(f"Exec={self.installation.program} --autostart\n", entry)
        # By this, the desktop knows whose the window is.
        [name] = re.findall("StartupWMClass=(.*)", entry)
        self.assertIn(f'"{name}"', desktop.run("xprop", "-id", desktop.wait_for_window("MorvaneTalk"), "WM_CLASS"))
        page.wait_for("document.querySelector('#rooms.discreet') != null")
        self.assertEqual(first.stop(), 0)

        page = self.open_profile(self.start_messenger())
        page.wait_for("document.querySelector('#settings [name=autostart]').checked")
        page.wait_for("document.querySelector('#settings [name=corner]').value == 'top-left'")
        page.wait_for("document.querySelector('#settings [name=discreet]').checked")
        page.click("#settings [name=autostart]")
        processes.wait_until(lambda: not autostart.exists(), "the desktop starts it no more")


class Removal(EndToEndTest):
    """Where the key of the stores lies in the keyring, with the saved login."""

    def setUp(self):
        super().setUp()
        self.installation = Installation(self.folder, os.environ["MORVANE_BUILD"], self.organisation, store_key="")
        self.desktop = self.open_desktop()
        self.data = self.installation.home / ".config/MorvaneTalk"

    def in_session(self, action, **details):
        with self.start_messenger(desktop=self.desktop) as messenger, messenger.page() as page:
            page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
            self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
            return page.answer(action, **details)

    def ask_to_remove(self):
        removal = self.start_messenger("--before-uninstall", desktop=self.desktop)
        return removal, self.desktop.wait_for_window("MorvaneTalk 제거")

    def answer(self, removal, question, *keys):
        self.desktop.run("xdotool", "windowactivate", "--sync", question, "key", *keys)
        self.assertEqual(removal.process.wait(processes.be_patient(20)), 0)

    def test_history_stays_readable_unless_the_user_deletes_it(self):
        self.assertEqual(self.in_session("setLocalPrefs", prefs={"kept": "1"}), {"ok": True})
        for key in ("Escape", "Return"):  # somebody may be typing elsewhere
            self.answer(*self.ask_to_remove(), key)
            self.assertEqual(self.in_session("getLocalPrefs")["prefs"], {"kept": "1"})
        self.answer(*self.ask_to_remove(), "Tab", "Return")
        self.assertFalse(self.data.exists())
        self.assertEqual(self.in_session("getLocalPrefs")["prefs"], {})

    def test_the_messenger_does_not_start_while_it_is_being_removed(self):
        removal, question = self.ask_to_remove()
        self.assertEqual(self.start_messenger(desktop=self.desktop).process.wait(processes.be_patient(20)), 0)
        self.answer(removal, question, "Tab", "Return")
        self.assertFalse(self.data.exists())
