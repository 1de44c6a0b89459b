import time

from fixture import EndToEndTest
from processes import wait_until
from trial.organisation import Organisation
from trial.web import Answer

INDEX = "/static/qz/index.html"
MAINTENANCE = "<!doctype html><title>점검 중</title>".encode()
ENDLESS = b"<!doctype html><div id='root'></div><script>location.reload()</script>"


class ErrorPage(EndToEndTest):
    def serve_instead(self, answer):
        """In place of the front end; None brings that back."""
        self.loads = 0

        def serve(_):
            self.loads += 1
            return answer
        if answer:
            self.organisation.web.serve(INDEX, serve)
        else:
            self.organisation.web.stop_serving(INDEX)

    def start_with(self, answer):
        self.serve_instead(answer)
        self.messenger = self.start_messenger()
        return self.keep(self.messenger.page("qz-error.html"))

    def test_stands_in_for_a_server_that_is_down_until_it_is_back(self):
        error = self.start_with(Answer(503))
        self.assertIn("서버에 연결할 수 없습니다", error.wait_for("document.querySelector('#title').innerText"))
        wait_until(lambda: self.loads > 1, "the page is loaded again")
        self.serve_instead(None)
        page = self.keep(self.messenger.page())
        page.wait_for_view("sign-in")

        self.serve_instead(Answer(200, MAINTENANCE, "text/html"))
        page.run("location.reload()")
        wait_until(lambda: self.loads > 1, "the page is loaded again")
        self.serve_instead(None)
        page.wait_for_view("sign-in")

    def test_stands_in_for_a_network_that_comes_up_after_the_program(self):
        self.organisation.web.close()
        desktop = self.open_desktop()
        messenger = self.start_messenger(desktop=desktop)
        error = self.keep(messenger.page("qz-error.html"))
        desktop.wait_for_window("MorvaneTalk")
        error.wait_for("document.querySelector('#title').innerText.includes('서버에 연결할 수 없습니다')")

        self.keep(Organisation(self.folder / "organisation"))
        error.run("dispatchEvent(new Event('online'))")
        self.keep(messenger.page()).wait_for_view("sign-in")

    def test_ends_a_page_that_loads_itself_for_ever(self):
        error = self.start_with(Answer(200, ENDLESS, "text/html"))
        self.assertIn("reason=reload-loop", error.wait_for("location.search"))
        loads = self.loads
        time.sleep(3)
        self.assertEqual(self.loads, loads)

        self.serve_instead(None)
        error.click("#retry")
        self.keep(self.messenger.page()).wait_for_view("sign-in")
