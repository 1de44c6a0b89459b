"""Korean, written by real keys with the input methods that people have: each syllable is there once, and where it was
written."""

import re
import subprocess
import time

import processes
import widgets
from live_viewer import IS_SHOWN, VIEWER_PAGE
from processes import wait_until
from remote_fixture import RemoteControlTest

KEYS = {"안녕": "dkssud", "안녕ㅋ": "dkssudz", "나라": "skfk"}  # of a Korean keyboard


class Writing:
    """What people write in our windows. Whoever derives from it starts the input method."""

    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()
        self.start_input_method()
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.window = self.desktop.wait_for_window("MorvaneTalk")
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.page.click_when_there("#rooms [data-channel-code=r1]")
        self.wait_for_field(self.page)

    def start_server(self, variable, *command):
        """Programs that start from here on use it."""
        self.installation.variables |= {"QT_IM_MODULE": variable, "GSETTINGS_BACKEND": "keyfile"}
        self.environment = self.installation.environment(self.desktop.environment)
        self.addCleanup(processes.stop, processes.start(command, env=self.environment, stderr=subprocess.DEVNULL))

    def run_command(self, *command):
        return subprocess.run(command, env=self.environment, text=True, capture_output=True).stdout

    def write(self, text):
        self.desktop.run("xdotool", "key", "--delay", "30", *KEYS[text])

    def click_at(self, window, x, y):
        """Hands take a moment from the keyboard to the mouse and back. On a busy machine the input method does, too."""
        time.sleep(processes.be_patient(0.3))
        self.desktop.click(window, x, y)
        time.sleep(processes.be_patient(0.3))

    def click(self, selector):
        x, y = self.page.aim_at(selector)
        self.click_at(self.window, round(x), round(y))

    def wait_for_field(self, page):
        page.wait_for("document.hasFocus() && document.activeElement.id == 'chat-text'")
        self.wait_for_input_method()

    def wait_for_text(self, text, page=None):
        (page or self.page).wait_for(f"document.querySelector('#chat-text').value == '{text}'")

    def test_each_syllable_is_there_once_and_where_it_was_written(self):
        self.write_in_pages()
        self.write_in_file_dialogs()

    def write_in_pages(self):
        self.write("안녕")
        self.wait_for_text("안녕")
        self.click("#chat-text")
        self.write("안녕")
        self.wait_for_text("안녕안녕")
        self.click("#composer button:last-child")
        chats = self.organisation.rooms.by_code["r1"].chats
        wait_until(lambda: any(chat["contents"] == "<p>안녕안녕</p>" for chat in chats), "it is sent")
        self.write("나라")
        self.wait_for_text("나라")

        self.page.run("""WindowsBridge.postMessage('{"action": "openWindow", "type": "chat", "channelCode": "r2"}')""")
        other = self.keep(self.messenger.page("/chat.html"))
        self.wait_for_field(other)
        self.write("안녕")
        self.wait_for_text("안녕", other)
        self.desktop.run("xdotool", "windowactivate", "--sync", self.window)
        self.page.wait_for("document.hasFocus()")
        self.write("안녕")
        self.wait_for_text("나라안녕")
        self.wait_for_text("안녕", other)

    def write_in_file_dialogs(self):
        name = "안녕ㅋ안녕ㅋ"
        (self.installation.home / name).write_text("나라")
        self.click("#attach")
        self.name_file("파일 선택")
        self.page.wait_for(f"document.querySelector('#chats').innerText.includes('{name}')")

        page = self.keep(self.start_session(desktop=self.desktop).page(VIEWER_PAGE))
        page.wait_for(IS_SHOWN)
        self.wait_for_input_method()
        widgets.press(self.desktop, "파일 보내기")
        self.name_file("원격 PC 로 보낼.*")
        wait_until(lambda: self.host.files.received == {name: "나라".encode()}, "the file is on the other side")

    def name_file(self, title):
        dialog = self.desktop.wait_for_window(title)
        wait_until(lambda: self.desktop.run("xdotool", "getwindowfocus") == dialog, "it has the keyboard")
        widgets.wait_for_text(self.desktop, "")  # and knows it
        self.wait_for_input_method()
        # The field tells what it has without the underlined letter.
        self.write("안녕ㅋ")
        widgets.wait_for_text(self.desktop, "안녕")
        self.click_at(dialog, 300, -50)
        widgets.wait_for_text(self.desktop, "안녕ㅋ")
        self.write("안녕ㅋ")
        widgets.wait_for_text(self.desktop, "안녕ㅋ안녕")
        self.desktop.run("xdotool", "key", "Return")


class Ibus(Writing, RemoteControlTest):
    def start_input_method(self):
        self.start_server("ibus", "ibus-daemon", "--panel=disable", "--emoji-extension=disable")
        self.run_command("gsettings", "set", "org.freedesktop.ibus.engine.hangul", "initial-input-mode", "hangul")

        def writes_korean():
            self.run_command("ibus", "engine", "hangul")
            return "hangul" in self.run_command("ibus", "engine")
        wait_until(writes_korean, "ibus is up")

    def wait_for_input_method(self):
        """Until it has done what it was told when a field got the keyboard: it answers one after the other."""
        address = self.run_command("ibus", "address").strip()
        self.run_command("dbus-send", f"--bus={address}", "--print-reply", "--dest=org.freedesktop.IBus.Hangul",
                         "/org/freedesktop/IBus/Factory", "org.freedesktop.DBus.Properties.GetAll",
                         "string:org.freedesktop.IBus.Factory")


class Fcitx5(Writing, RemoteControlTest):
    def start_input_method(self):
        settings = self.installation.home / ".config/fcitx5"
        settings.mkdir(parents=True)
        (settings / "config").write_text("[Behavior]\nActiveByDefault=True\n")
        (settings / "profile").write_text("[Groups/0]\nName=Default\nDefault Layout=us\nDefaultIM=hangul\n"
                                          "[Groups/0/Items/0]\nName=keyboard-us\n[Groups/0/Items/1]\nName=hangul\n"
                                          "[GroupOrder]\n0=Default\n")
        self.start_server("fcitx", "fcitx5")
        self.run_command("gdbus", "wait", "--session", "--timeout", "60", "org.fcitx.Fcitx5")
        self.windows = set()  # by its own names for them

    def wait_for_input_method(self):
        """It gets to know each new window a moment after that has the keyboard, and then what it can do."""
        def find_new():
            told = self.run_command("gdbus", "call", "--session", "--dest", "org.fcitx.Fcitx5", "--object-path", "/controller",
                                    "--method", "org.fcitx.Fcitx.Controller1.DebugInfo")
            return set(re.findall(r"IC \[(\w+)\][^\[]* cap:[1-9a-f]", told)) - self.windows
        self.windows |= wait_until(find_new, "it knows the new window")
