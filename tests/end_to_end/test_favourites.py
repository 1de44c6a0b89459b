import os

from fixture import EndToEndTest
from installation import Installation

FAVOURITE_ROOM = "document.querySelector('#rooms').firstElementChild?.matches('.favourite[data-channel-code=r2]')"


class Favourites(EndToEndTest):
    """As people keep them on the page."""

    def sign_in(self, installation=None):
        messenger = self.start_messenger(installation=installation)
        page = self.keep(messenger.page())
        page.sign_in("hana")
        page.wait_for_view("main")
        page.wait_for("""document.querySelector('#buddies details') != null &&
                         document.querySelector('#rooms [data-channel-code=r2]') != null""")
        return messenger, page

    def choose_colleague(self, page, user_id):
        page.run("document.querySelector('#search').select()")
        page.type(self.organisation.people.by_id[user_id].name)
        page.click_when_there(f"#search-results [data-user-id={user_id}]")

    def test_are_put_into_groups_and_taken_out_again(self):
        messenger, page = self.sign_in()
        self.choose_colleague(page, "u9")
        page.click_when_there("#profile .new-group")
        page.type("소풍 준비")
        page.click("#dialog .main")
        page.click_when_there("#profile [data-group-id]:nth-child(2)")
        page.wait_for("document.querySelector('#profile [data-group-id]:nth-child(2)').ariaPressed == 'true'")
        page.click("#rooms-tab")
        page.click("#rooms [data-channel-code=r2]")
        page.click_when_there("#favourite-room")
        page.wait_for(FAVOURITE_ROOM)
        self.assertEqual(messenger.stop(), 0)

        # On another computer the list comes before the rooms that it names.
        other = Installation(self.folder / "other", os.environ["MORVANE_BUILD"], self.organisation)
        messenger, page = self.sign_in(other)
        page.wait_for(FAVOURITE_ROOM)
        self.assertEqual(messenger.stop(), 0)

        _, page = self.sign_in()
        page.wait_for(FAVOURITE_ROOM)
        group = "#buddies details:last-child"
        self.assertEqual(page.run(f"document.querySelector('{group} [data-user-id=u9]') != null"), True)
        page.click("#people-tab")
        page.click(f"{group} .delete")
        page.wait_for("document.querySelectorAll('#buddies details').length == 1")
        page.click("#rooms-tab")
        page.click("#rooms [data-channel-code=r2]")
        page.click_when_there("#favourite-room[aria-pressed=true]")
        page.wait_for("document.querySelector('#rooms .favourite') == null")

    def test_show_a_new_phone_number_at_once(self):
        _, page = self.sign_in()
        page.click("#people-tab")
        page.click("#buddies [data-user-id=u2]")
        page.wait_for("document.querySelector('#profile h1') != null")
        self.organisation.change_person("u2", mobile="010-9999-0002")
        page.wait_for("document.querySelector('#profile').innerText.includes('010-9999-0002')")
