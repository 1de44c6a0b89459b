import time

from fixture import EndToEndTest
from processes import wait_until


class Directory(EndToEndTest):
    def sign_in(self, messenger):
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.run("window.heard = []; addEventListener('message', ({ data }) => heard.push(data.event))")
        self.organisation.heard.clear()
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        page.wait_for("heard.includes('orgReady') && heard.includes('buddyReady')")
        return page

    def test_everybody_is_there_after_the_first_sign_in_and_still_after_the_next_start(self):
        for fetches in (3, 1):
            messenger = self.start_messenger()
            page = self.sign_in(messenger)
            self.assertEqual(self.organisation.heard.count("POST /api/org/syncorg"), fetches)

            company = page.ask("getOrgList")[1]["depts"][0]
            self.assertEqual(company["deptName"], "시험회사")
            team = page.ask("getOrgSubList", deptId="d2")[1]["users"]
            self.assertEqual([person["userName"] for person in team], ["김하나", "이두리"])
            found = page.ask("searchUsers", keyword="0000-3000")[1]["users"]
            self.assertEqual([person["userId"] for person in found], ["u3000"])
            self.assertEqual(page.ask("openUserDetail", userId="u1")[1]["user"]["loginId"], "hana")
            buddies = page.ask("syncBuddy")[1]["buddies"]
            self.assertEqual([buddy["buddyId"] for buddy in buddies], ["g1", "u2", "u3", "u4", "u5", "u6"])
            self.assertEqual(messenger.stop(), 0)

    def test_everybody_is_there_soon_after_a_first_sign_in_to_servers_in_trouble(self):
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        self.organisation.faults = {"rest": {"/api/org/": 503, "/api/buddy/": 503}}
        page.answer("login", userId="hana", password="trial")
        page.run("""found = null;
            window._searchUsersResolve = ({users}) => { found = users.map(({userId}) => userId); };
            WindowsBridge.postMessage('{"action":"searchUsers","keyword":"0000-3000"}')""")
        time.sleep(4)
        self.organisation.faults = {}
        self.assertEqual(page.wait_for("found", 11), ["u3000"])
        wait_until(lambda: page.answer("syncBuddy")["buddies"], "the buddies are there", 11)
