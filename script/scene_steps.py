"""What people do and see in more than one scene."""

import json
from pathlib import Path

from processes import wait_until
from remote_fixture import WINDOW

FOLDER = Path("build/trial")
PICTURES = Path("build/pictures")

SCREEN = 1920, 1200
TOOLBAR, GUEST_BANNER, FOOTER = 44, 64, 37  # above and below the picture of another PC
LAST_CHAT = "document.querySelector('#chats').lastElementChild.querySelector('.text').innerText"


def take_picture(desktop, name, window="MorvaneTalk"):
    file = PICTURES / f"{name}.png"
    desktop.take_picture(file, window=desktop.wait_for_window(window))
    print(f"  {file}")


def take_picture_of_screen(desktop, name):
    file = PICTURES / f"{name}.png"
    desktop.take_picture(file)
    print(f"  {file}")


def open_room(page, code="r2"):
    """That of the first two people, else this one."""
    page.click_when_there(f"#rooms [data-channel-code={code}]")
    page.wait_for("document.querySelector('#chats .chat') != null")


def write(page, text):
    page.click("#chat-text")
    page.type(text)
    page.click("#composer button:last-child")
    wait_for_last_chat(page, text)


def wait_for_last_chat(page, text):
    page.wait_for(f"{LAST_CHAT} == {json.dumps(text)}")


def wait_for_rooms(page):
    """At a start that signs in by itself."""
    page.wait_for_view("main")
    page.wait_for("document.querySelector('#rooms .room') != null")


def close_other_pc(desktop):
    desktop.run("xdotool", "windowactivate", "--sync", desktop.wait_for_window(WINDOW), "key", "alt+F4")
    wait_until(lambda: not desktop.visible_window(WINDOW), "the other PC is closed")


def find_chat_field(desktop, other_desktop, other_page, above):
    """Where this desktop shows the one on the other PC, once it does."""
    window = desktop.wait_for_window(WINDOW)
    field = find_in_other_pc(desktop, window, place_of_element(other_desktop, other_page, "#chat-text"), above)
    wait_until(lambda: shows_light_at(desktop, window, field), "the other messenger is there")
    return field


def shows_light_at(desktop, window, place):
    """In the picture of another PC. The page around that is dark; before it comes, all of the window is light."""
    left, top, _, height = desktop.place_of(window)
    beside, inside = desktop.colours_at((left + 10, top + height // 2), place)
    return sum(beside) < 200 and sum(inside) > 600


def place_of_element(desktop, page, selector):
    """Its middle, on the screen."""
    left, top, _, _ = desktop.place_of(desktop.wait_for_window("MorvaneTalk"))
    x, y = page.run(f"""(({{ x, y, width, height }}) => [x + width / 2, y + height / 2])(
        document.querySelector('{selector}').getBoundingClientRect())""")
    return left + x, top + y


def find_in_other_pc(desktop, window, place, above):
    """Where this window, which shows a whole other screen, has that place."""
    left, top, width, height = desktop.place_of(window)
    height -= above + FOOTER
    scale = min(width / SCREEN[0], height / SCREEN[1])
    return tuple(round(start + length / 2 + (distance - screen / 2) * scale) for start, length, distance, screen
                 in zip((left, top + above), (width, height), place, SCREEN))
