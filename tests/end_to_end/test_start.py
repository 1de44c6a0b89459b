from fixture import EndToEndTest
from processes import wait_until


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
            self.assertEqual(second.process.wait(5), 0)

            page.wait_for("heard.includes('portalLaunch')")
            wait_until(lambda: desktop.active_window() == window, "the window comes forward")

    def test_start_after_a_crash(self):
        crashed = self.start_messenger()
        with crashed.page() as page:
            page.wait_for_view("sign-in")
        crashed.kill()
        with self.start_messenger().page() as page:
            page.wait_for_view("sign-in")
