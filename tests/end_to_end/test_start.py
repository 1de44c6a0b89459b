import threading

import widgets
from fixture import EndToEndTest
from processes import be_patient, command_line_of, processes_of, wait_until
from trial import pages


class Start(EndToEndTest):
    def test_second_start_hands_its_url_over_and_brings_the_window_forward(self):
        desktop = self.open_desktop()
        with self.start_messenger(desktop=desktop).page() as page:
            window = desktop.wait_for_window("MorvaneTalk")
            page.wait_for("document.readyState == 'complete'")
            page.run("window.heard = []; addEventListener('message', ({ data }) => heard.push(data.command))")

            desktop.run("xdotool", "windowminimize", "--sync", window)

            second = self.start_messenger("varnetalk://open?t=ticket", desktop=desktop)
            # Takes 0.3 s, more on a busy machine; 10 s when it waits for the first one to go.
            self.assertEqual(second.process.wait(be_patient(5)), 0)

            page.wait_for("heard.includes('portalLaunch')")
            wait_until(lambda: desktop.active_window() == window, "the window comes forward")

    def test_second_start_does_not_bring_the_window_before_its_page(self):
        desktop = self.open_desktop()
        is_asked, may_answer = threading.Event(), threading.Event()

        def answer(request):
            is_asked.set()
            may_answer.wait(60)
            return pages.find(request.path)
        self.organisation.web.serve(f"{pages.ADDRESS}index.html", answer)
        self.start_messenger(desktop=desktop)
        self.assertTrue(is_asked.wait(be_patient(20)))
        self.assertEqual(self.start_messenger(desktop=desktop).process.wait(be_patient(10)), 0)
        self.assertEqual(desktop.visible_window("MorvaneTalk"), "")
        may_answer.set()
        desktop.wait_for_window("MorvaneTalk")

    def test_start_after_a_crash(self):
        crashed = self.start_messenger()
        with crashed.page() as page:
            page.wait_for_view("sign-in")
        crashed.kill()
        with self.start_messenger().page() as page:
            page.wait_for_view("sign-in")

    def test_says_which_data_folder_it_cannot_write(self):
        folder = self.installation.home / ".config/MorvaneTalk"
        folder.parent.mkdir(exist_ok=True)
        folder.touch()  # in its place, for what keeps others out doesn't stop root
        desktop = self.open_desktop()
        messenger = self.keep(self.installation.start(desktop=desktop.environment))
        widgets.wait_for(desktop, str(folder))
        widgets.press(desktop, "확인")
        self.assertEqual(messenger.process.wait(be_patient(10)), 1)

    def test_ends_whole_while_the_browser_that_it_opened_goes_on(self):
        browser = self.folder / "bin/xdg-open"
        browser.parent.mkdir()
        browser.write_text("#!/bin/sh\nexec sleep 30\n")
        browser.chmod(0o755)
        self.installation.variables["PATH"] = f"{browser.parent}:/usr/bin:/bin"
        messenger = self.start_messenger(desktop=self.open_desktop())
        with messenger.page() as page:
            page.wait_for_view("sign-in")
            page.answer("openExternalUrl", url="https://example.org/")
        web_engine = [process for process in processes_of(messenger.process.pid)
                      if b"QtWebEngineProcess" in command_line_of(process)]
        self.assertTrue(web_engine)
        self.assertEqual(messenger.stop(), 0)
        wait_until(lambda: not any(map(command_line_of, web_engine)), "the web engine has ended", 10)
