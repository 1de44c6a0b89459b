"""What `script/run` shows: the messenger in its stand-in organisation, on this desktop or on a virtual one. With
`--second` a colleague has one too, and they talk to each other."""

import argparse
import contextlib
import json
import os
import sys
import time
from pathlib import Path

from desktop import Desktop
from installation import PROGRAM, Installation
from page import ScriptError
from processes import wait_until
from program_scenes import get_help, open_own_pc, take_new_version
from remote_fixture import WINDOW, shows_pc
from scene_steps import (FOLDER, LAST_CHAT, PICTURES, TOOLBAR, close_other_pc, find_chat_field, open_room, take_picture,
                         take_picture_of_screen, wait_for_last_chat, wait_for_rooms, write)
from trial.organisation import Organisation
from widgets import press

LOG = FOLDER / "messenger.log"

COLLECTION = ".* 모아보기"
ISSUE = "배터리 수명 시험"


def this_desktop():
    """What a program needs to appear on the desktop of whoever called us, though it has a home folder of its own."""
    names = ("DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "XDG_SESSION_TYPE", "XDG_CURRENT_DESKTOP",
             "DBUS_SESSION_BUS_ADDRESS", "LANG")
    kept = {name: os.environ[name] for name in names if name in os.environ}
    return kept | {"XAUTHORITY": os.environ.get("XAUTHORITY", str(Path.home() / ".Xauthority"))}


def open_windows(installations, log):
    with contextlib.ExitStack() as running:
        messengers = [running.enter_context(installation.start(desktop=this_desktop(), stderr=log))
                      for installation in installations.values()]
        print(f"The messenger is open: sign in as {' and as '.join(installations)}, with the password trial.")
        print("Quit it from its tray icon, or press Ctrl+C here.")
        return max(messenger.process.wait() for messenger in messengers)


def play_scene(installations, log):
    print("No display here: the messenger opens in a virtual one.")
    PICTURES.mkdir(exist_ok=True)
    if len(installations) > 1:
        return play_conversation(installations, log)
    with Desktop(compositor=True) as desktop:
        for scene in (first_day, next_morning):
            messenger = installations["hana"].start(desktop=desktop.environment, stderr=log)
            with messenger, messenger.page() as page:
                scene(messenger, page, desktop)
                exit_code = messenger.stop()
            if exit_code != 0:
                return exit_code
        get_help(installations["hana"], desktop, log)
        exit_code = take_new_version(installations["hana"], desktop, log)
        open_own_pc(installations["hana"], desktop, log)
        return exit_code


def play_conversation(installations, log):
    with contextlib.ExitStack() as running:
        desktops = {name: running.enter_context(Desktop()) for name in installations}
        messengers = [running.enter_context(installation.start(desktop=desktops[name].environment, stderr=log))
                      for name, installation in installations.items()]
        pages = [running.enter_context(messenger.page()) for messenger in messengers]
        for name, page in zip(installations, pages):
            page.sign_in(name)
            open_room(page)
        for page, text in zip(pages * 2, ["두리 씨, 점심 같이 할래요?", "좋아요! 12시에 1층에서 봐요.", "네, 이따 봐요 😊", "👍"]):
            write(page, text)
            for reader in pages:
                wait_for_last_chat(reader, text)
        like_last_chat(pages[0])
        wait_for_like(pages[1])
        mention_second(*pages)
        print("Two people talk to each other:")
        for name, desktop in desktops.items():
            take_picture(desktop, f"conversation-{name}")
        finish_issue(*pages)
        print("She finishes an issue, which changes its column on his screen:")
        take_picture(desktops["duri"], "board-duri")
        go_into_meeting(*pages)
        print("She goes into a meeting and has a new phone number, and he sees both:")
        take_picture(desktops["duri"], "status")
        show_pc(*pages, *desktops.values())
        print("She asks to see his PC, and he shows it:")
        take_picture_of_screen(desktops["hana"], "shown-pc")
        for desktop in desktops.values():
            close_other_pc(desktop)
        return max(messenger.stop() for messenger in messengers)


def mention_second(hana, duri):
    """In a group that both are in."""
    open_room(hana, "r1")
    hana.click("#chat-text")
    hana.type("@두리")
    hana.click_when_there("#mention-candidates .line")
    hana.type("오늘 회의는 몇 시죠?")
    hana.click("#composer > button:last-child")
    duri.wait_for("!document.querySelector('#unread-mentions').hidden")
    duri.click("#mentions-tab")


def finish_issue(hana, duri):
    """By the mouse."""
    card = ".column[data-state=IN_PROGRESS] .card"
    for page in (hana, duri):
        page.click("#open-projects")
        page.wait_for(f"document.querySelector('{card}') != null")
    title = hana.run(f"document.querySelector('{card} .title').innerText")
    hana.drag(card, ".column[data-state=DONE]")
    duri.wait_for(f"document.querySelector('.column[data-state=DONE]').innerText.includes({json.dumps(title)})")


def go_into_meeting(hana, duri):
    hana.click("#me")
    hana.click_when_there("#statuses [data-presence='5']")
    number = f"010-{time.time_ns() % 10000:04}-0001"
    hana.run("document.querySelector('#own-mobile').select()")
    hana.type(number)
    hana.click("#profile h1")
    duri.click("#people-tab")
    duri.click_when_there("#buddies [data-user-id=u1]")
    duri.wait_for(f"document.querySelector('#profile').innerText.includes('{number}')")
    duri.wait_for("document.querySelector('#profile .presence').dataset.presence == 5")


def show_pc(hana, duri, her_desktop, his_desktop):
    for page in (hana, duri):
        page.click("#rooms-tab")
        open_room(page)
    hana.click("#remote-control")
    duri.click_when_there("#chats .chat:last-child .remote")
    press(his_desktop, "공유 시작")
    find_chat_field(her_desktop, his_desktop, duri, above=TOOLBAR)


def first_day(messenger, page, desktop):
    page.fill_in_sign_in("hana")
    print("Somebody signs in:")
    take_picture(desktop, "sign-in")
    page.click("#sign-in-button")

    page.wait_for_view("main")
    page.click("#people-tab")
    page.click_when_there("#organisation [data-dept-id=d2] summary")  # 기획팀
    page.click_when_there("#organisation [data-user-id=u2]")
    page.wait_for("document.querySelector('#profile h1').innerText == '이두리'")
    print("She looks at a colleague of her department:")
    take_picture(desktop, "organisation")

    page.click("#search")
    page.type("민서")
    people = page.wait_for("[...document.querySelectorAll('#found-people .name')].map((name) => name.innerText)")
    print(f"She looks for somebody, and finds {', '.join(people)}:")
    take_picture(desktop, "search")

    page.click("#rooms-tab")
    open_room(page)
    write(page, "두리 씨, 회의 자료 보셨어요?")
    page.wait_for("document.querySelector('#chats').lastElementChild.matches('.theirs')")
    if not page.run("document.querySelector('#rooms .favourite') != null"):  # since an earlier run
        page.click("#favourite-room")
        page.wait_for("document.querySelector('#rooms .favourite') != null")
    print(f"She writes to a colleague in a favourite room, who answers: {page.run(LAST_CHAT)}")
    discuss(page)
    print("She likes the answer, pins it and asks for a vote:")
    take_picture(desktop, "room")

    page.click("#search-room")
    page.type("ㅎㅇ")
    page.click_when_there("#room-search .hit:nth-child(3)")
    page.wait_for("document.querySelector('#chats .found') != null")
    print("She looks for a meeting in that room, by its initial consonants:")
    take_picture(desktop, "room-search")
    page.click("#search-room")

    look_through_photos(messenger, page, desktop)

    page.click("#messages-tab")
    page.click_when_there("#message-lines [data-message-code=n3]")
    page.wait_for("document.querySelector('#message li.read') != null")
    print("She reads one of the notes that colleagues have sent her:")
    take_picture(desktop, "notes-box")

    page.click("#notifications-tab")
    page.click_when_there("#notification-lines [data-noti-code=noti3] .line")
    page.wait_for("document.querySelector('[data-noti-code=noti3] .badge') == null")
    print("The organisation's other systems have told her something, too:")
    take_picture(desktop, "notifications")

    look_at_projects(messenger, page, desktop)

    page.click("#search")
    page.type("품질")
    page.wait_for("['rooms', 'chat', 'note', 'file'].every((type) => document.querySelector(`[data-found=${type}] .hit`))")
    print("She looks for whatever has to do with quality:")
    page.run("document.querySelector('[data-found=file]').scrollIntoView({ block: 'end' })")  # the last of five kinds
    take_picture(desktop, "everything")

    page.click("#rooms-tab")
    open_room(page, "r1")
    write(page, "내일은 어디에서 모일까요?")
    page.wait_for("!document.querySelector('#unread-mentions').hidden")
    page.click("#mentions-tab")
    print("A colleague answers in a group, and mentions her:")
    take_picture(desktop, "mentions")
    page.click("#mention-lines .line")
    page.wait_for("document.querySelector('#unread-mentions').hidden")

    page.click("#rooms-tab")
    open_room(page)
    capture(page, desktop)
    print("She captures a part of the screen, to show it to him:")
    take_picture(desktop, "capture")

    send_files(page, desktop)
    print("She sends it, and a long video with it:")
    take_picture(desktop, "files")
    page.click("#uploads .cancel")

    page.wait_for("document.querySelector('#chats').lastElementChild.matches('.theirs')")
    open_other_pc(page, desktop)
    print("She opens his PC, and drops a file on it:")
    take_picture_of_screen(desktop, "remote-control")
    close_other_pc(desktop)

    miss_answer(page, desktop)
    print("She has left the room when he answers, and sees it in the corner of the screen:")
    take_picture_of_screen(desktop, "card")

    pin_note(messenger, page, desktop)
    print("She pins a note to the desktop:")
    take_picture_of_screen(desktop, "note")


def look_at_projects(messenger, page, desktop):
    page.click("#open-projects")
    page.wait_for("document.querySelectorAll('.card').length > 5")
    print("She looks at what her team works on:")
    take_picture(desktop, "board")
    page.run(f"[...document.querySelectorAll('.card')].find((card) => card.innerText.includes('{ISSUE}')).click()")
    with messenger.page("/issue.html") as issue:
        issue.wait_for("document.querySelectorAll('.chat').length > 2")
        print("She reads what was said about an issue:")
        take_picture(desktop, "issue", window=ISSUE)
    desktop.click(desktop.wait_for_window(ISSUE), -25, 18)
    page.click("#project-tabs [data-code=month]")
    page.wait_for("document.querySelectorAll('.day .date').length > 5")
    print("She looks at the dates of this month:")
    take_picture(desktop, "month")


def look_through_photos(messenger, page, desktop):
    """Those of a room. A messenger that knows it from an earlier version of this organisation may have none."""
    page.click_when_there("#rooms [data-channel-code=r4]")
    page.wait_for("document.querySelector('#chats .chat') != null")
    page.click("#room-menu summary")
    page.click("#open-collection")
    with messenger.page("/collect.html") as collection:
        collection.wait_for("""document.querySelector('#items').childElementCount > 0
            && [...document.querySelectorAll('#items img')].every((photo) => photo.naturalWidth)""")
    print("She looks through the photos of a room:")
    take_picture(desktop, "collection", window=COLLECTION)
    desktop.click(desktop.wait_for_window(COLLECTION), -25, 18)
    wait_until(lambda: not desktop.visible_window(COLLECTION), "the photos are closed")


def discuss(page):
    """The last message of the open room."""
    like_last_chat(page)
    for action in ("pin", "ask-for-vote"):
        page.click("#chats .chat:last-child .open-menu")
        page.click(f"#chat-menu .{action}")
        page.wait_for("document.querySelector('#pins button') != null")
    page.click_when_there("#chats .mine:last-child .vote button")
    page.wait_for("document.querySelector('#chats').lastElementChild.matches('.theirs')")
    page.wait_for(f"document.querySelector('#rooms [aria-current] .role').innerText == {LAST_CHAT}")


def like_last_chat(page):
    page.click("#chats .chat:last-child .open-menu")
    page.click("#chat-menu .quick button")
    wait_for_like(page)


def wait_for_like(page):
    page.wait_for("document.querySelector('#chats .chat:last-child .reactions').innerText == '👍 1'")


def capture(page, desktop):
    """A piece of the list of rooms."""
    windows = desktop.visible_windows_of(PROGRAM)
    page.click("#capture-area")
    wait_until(lambda: desktop.visible_windows_of(PROGRAM) - windows, "the screen waits for the mouse")
    left, top, _, _ = desktop.place_of(desktop.wait_for_window("MorvaneTalk"))
    desktop.sweep(left + 15, top + 200, left + 310, top + 370)
    page.wait_for("document.querySelector('#enclosures img').naturalWidth == 295")


def send_files(page, desktop):
    page.click("#composer > button:last-child")
    page.wait_for("document.querySelector('#chats .mine .photo img')?.naturalWidth")
    video = (FOLDER / "tour.mp4").absolute()
    video.touch()
    os.truncate(video, 500 << 20)
    page.click("#attach")
    dialog = desktop.wait_for_window("파일 선택")
    desktop.run("xdotool", "windowactivate", "--sync", dialog, "type", "--delay", "20", str(video))
    desktop.run("xdotool", "key", "Return")
    page.wait_for("document.querySelector('#uploads progress')?.value > 20")
    page.click("#uploads .pause")


def open_other_pc(page, desktop):
    page.click("#remote-control")
    window = desktop.wait_for_window(WINDOW)
    desktop.run("xdotool", "windowmove", "--sync", window, "620", "60")
    wait_until(lambda: shows_pc(desktop), "his desktop is there")
    file = FOLDER / "회의 준비.txt"
    file.write_text("14:00 3층 회의실", encoding="utf-8")
    with desktop.dragged_files("build/release/bin/file_window", [file.absolute()], window):
        pass
    page.wait_for(f"{LAST_CHAT}.includes('{file.name}')")  # he thanks for it
    time.sleep(0.5)  # both windows draw what is new


def miss_answer(page, desktop):
    write(page, "오늘 회의는 몇 시예요?")
    page.click("#me")
    desktop.wait_for_window("MorvaneTalk Notification")
    time.sleep(0.5)  # it draws the card


def pin_note(messenger, page, desktop):
    page.click("#open-notes")
    notes = desktop.wait_for_window("메모 목록")
    desktop.click(notes, 180, -40)
    desktop.wait_for_window("메모")
    with messenger.page("/memo.html") as note:
        note.type("14:00 두리 씨와 회의")
    desktop.click(notes, -25, 18)


def next_morning(messenger, page, desktop):
    wait_for_rooms(page)
    note = desktop.wait_for_window("메모")
    with messenger.page("/memo.html") as note_page:
        note_page.wait_for("document.querySelector('#note-text').value != ''")
    time.sleep(0.5)  # both windows draw what is new
    print("At the second start the messenger signs in by itself, and the note is back:")
    take_picture_of_screen(desktop, "second-start")
    desktop.click(note, -30, 25)
    wait_until(lambda: not desktop.visible_window("메모"), "the note is closed, and the next scene begins without it")

    open_room(page)
    page.click("#pop-out")
    desktop.run("xdotool", "windowmove", desktop.wait_for_window("이두리.*"), "1420", "280", "sleep", "0.5")
    print("She puts a room beside it, in a window of its own:")
    take_picture_of_screen(desktop, "two-windows")


def main():
    options = argparse.ArgumentParser(prog="script/run")
    options.add_argument("--second", action="store_true", help="start a second messenger, for a colleague")
    options.add_argument("--numbered", action="store_true", help="the servers number the changes of rooms and chats")
    chosen = options.parse_args()
    folders = {"hana": FOLDER} | ({"duri": FOLDER / "second"} if chosen.second else {})

    has_display = "DISPLAY" in os.environ or "WAYLAND_DISPLAY" in os.environ
    show = open_windows if has_display else play_scene
    with Organisation(FOLDER / "organisation", numbered=chosen.numbered) as organisation, LOG.open("w") as log:
        organisation.remote_control.live_video = "server"
        print(f"The stand-in organisation is at {organisation.addresses['rest']}")
        for folder in folders.values():
            folder.mkdir(exist_ok=True)
        installations = {name: Installation(folder, "build/release", organisation) for name, folder in folders.items()}
        exit_code = show(installations, log)
        if exit_code != 0:
            raise RuntimeError(f"the messenger ended with exit code {exit_code}")
        print("The messenger has ended in order.")


try:
    main()
except KeyboardInterrupt:
    pass
except (OSError, RuntimeError, ScriptError) as error:  # a time-out is an OSError
    sys.exit(f"script/run: {error}\nWhat the messenger said stands in {LOG}.")
