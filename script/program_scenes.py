"""Scenes in which the messenger isn't the only program: somebody is helped, opens her own PC, or gets a new version."""

import contextlib
import time

from desktop import Desktop
from hands import LocalHands
from installation import Installation
from own_pc import sign_in_by_browser
from processes import wait_until
from remote_fixture import WINDOW, shows_pc
from scene_steps import (FOLDER, GUEST_BANNER, SCREEN, TOOLBAR, close_other_pc, find_chat_field, open_room,
                         shows_light_at, take_picture, take_picture_of_screen, wait_for_last_chat, wait_for_rooms)
from widgets import press


def get_help(installation, desktop, log):
    """Somebody who knows more sees her desktop, and writes there."""
    organisation = installation.organisation
    folder = FOLDER / "helper"
    folder.mkdir(exist_ok=True)
    helper = Installation(folder, "build/release", organisation)
    with contextlib.ExitStack() as running:
        messenger = running.enter_context(installation.start(desktop=desktop.environment, stderr=log))
        page = running.enter_context(messenger.page())
        wait_for_rooms(page)
        open_room(page)
        running.enter_context(installation.start_remote(desktop=desktop.environment, stderr=log))
        press(desktop, "원격 지원 받기")
        number = wait_until(lambda: organisation.remote_control.guest_code, "there is a number")
        print(f"She needs help, and reads out the number {number}:")
        take_picture(desktop, "number", window=WINDOW)

        other = running.enter_context(Desktop())
        running.callback(helper.stop)
        helper_messenger = running.enter_context(helper.start(desktop=other.environment, stderr=log))
        helper_page = running.enter_context(helper_messenger.page())
        helper_page.sign_in("duri")
        helper_page.click_when_there("#greeting .remote-guest input")
        helper_page.type(number)
        helper_page.click("#greeting .remote-guest .main")
        press(desktop, "연결 허용")
        field = find_chat_field(other, desktop, page, above=GUEST_BANNER + TOOLBAR)
        hands = LocalHands("build/release/bin/controlled_input", helper.environment(other.environment), SCREEN)
        running.callback(hands.close)
        hands.click(field)
        text = "두리예요. 제가 대신 쓰고 있어요."
        hands.type(text)
        hands.press("Enter")
        wait_for_last_chat(page, text)
        time.sleep(2)  # the picture is on its way, and this machine has much to do
        print("A colleague types it, sees her desktop after her yes, and writes there:")
        take_picture_of_screen(other, "help")
        press(desktop, "공유 중단")
        for each in (desktop, other):
            close_other_pc(each)
        show_window(page, helper_page, desktop, other)


def show_window(page, other_page, desktop, other):
    """And nothing else."""
    open_room(other_page)
    page.click("#show-pc")
    press(desktop, "MorvaneTalk")
    press(desktop, "공유 시작")
    other_page.click_when_there("#chats .chat:last-child .remote")
    window = other.wait_for_window(WINDOW)
    left, top, width, _ = other.place_of(window)
    title_bar = left + width // 2, top + TOOLBAR + 10
    wait_until(lambda: shows_light_at(other, window, title_bar), "her window is there")
    time.sleep(2)  # as above
    print("She chooses one window for him, and he sees that one only:")
    take_picture_of_screen(desktop, "shown-window")
    take_picture_of_screen(other, "seen-window")
    close_other_pc(desktop)


def open_own_pc(office, desktop, log):
    """From home, where nobody at the office has to say yes."""
    organisation, opened = office.organisation, office.record_openings()
    folder = FOLDER / "home-pc"
    folder.mkdir(exist_ok=True)
    home = Installation(folder, "build/release", organisation)
    with contextlib.ExitStack() as running:
        messenger = running.enter_context(office.start(desktop=desktop.environment, stderr=log))
        wait_for_rooms(running.enter_context(messenger.page()))
        running.enter_context(office.start_remote(desktop=desktop.environment, stderr=log))
        press(desktop, "내 기기 대기")
        press(desktop, "SsoQZ 로그인")
        sign_in_by_browser(organisation, opened)
        pc = wait_until(organisation.own_devices.find_waiting, "it waits")
        print("She signs her PC in, which then waits in its tray:")
        take_picture(desktop, "own-pc", window=WINDOW)
        close_other_pc(desktop)

        other = running.enter_context(Desktop())
        running.callback(home.stop)
        home_messenger = running.enter_context(home.start(desktop=other.environment, stderr=log))
        page = running.enter_context(home_messenger.page())
        page.sign_in("hana")
        wait_for_rooms(page)
        page.click("#me")
        page.click_when_there("#own-devices .connect")
        wait_until(lambda: shows_pc(other), "her PC is there")
        time.sleep(2)  # as above
        print("At home she opens it by a click in her profile, and nobody is asked:")
        take_picture_of_screen(other, "own-pc-from-home")
        close_other_pc(other)
        wait_until(lambda: pc.is_waiting, "it waits again")


def take_new_version(installation, desktop, log):
    """Returns the exit code of the version before."""
    installation.accept_updates()
    installation.organisation.releases.pause = 0.02  # so that it can be seen
    with installation.start(desktop=desktop.environment, stderr=log) as messenger:
        with messenger.page() as page:
            wait_for_rooms(page)
            package = installation.publish_next_version()
            page.click("#version")
            page.wait_for("!document.querySelector('#update').hidden")
            print("There is a new version:")
            take_picture(desktop, "new-version")
            page.click("#update button")
        packages = installation.program.parents[1] / "packages"
        wait_until(lambda: any(part.stat().st_size > package.stat().st_size / 2 for part in packages.glob("*.part")),
                   "half of it is there")
        print("She wants it, and sees it come:")
        take_picture_of_screen(desktop, "update")
        exit_code = messenger.process.wait(20)
        try:
            with messenger.page() as page:
                page.wait_for("document.querySelector('#version').innerText == '버전 1.1.0'")
                wait_for_rooms(page)
                print("The new version has signed her in:")
                take_picture(desktop, "updated")
        finally:
            installation.stop()
    return exit_code
