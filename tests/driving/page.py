"""Drives a page of a running program from the outside, over the web engine's remote debugging."""

import base64
import contextlib
import ipaddress
import json
import os
import socket
import struct
import urllib.request

import processes

# Where programs listen for it. Each test process has an address of its own: a program of another test that took the same
# port a moment earlier would be driven in place of this one's.
HOST = str(ipaddress.ip_address("127.0.0.0") + os.getpid())


class ScriptError(Exception):
    """What the page's script threw, or why the page couldn't run it."""


class Page:
    """A page that the program on this debugging port shows: the first whose address contains the text."""

    def __init__(self, port, address_part="", patience=30):
        target = processes.wait_until(lambda: find_page(port, address_part), f"a page at …{address_part}", patience)
        self._socket = socket.create_connection((HOST, port), timeout=processes.be_patient(patience))
        self._stream = self._socket.makefile("rb")
        self._commands = 0
        path = "/" + target["webSocketDebuggerUrl"].split("/", 3)[3]
        self._socket.sendall(f"GET {path} HTTP/1.1\r\nHost: {HOST}:{port}\r\nUpgrade: websocket\r\n"
                             "Connection: Upgrade\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n"
                             "Sec-WebSocket-Version: 13\r\n\r\n".encode())
        while self._stream.readline().strip():
            pass

    def close(self):
        self._stream.close()
        self._socket.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def run(self, script):
        """The script's value, that of a promise once it is settled."""
        result = self.command("Runtime.evaluate", expression=script, awaitPromise=True, returnByValue=True)
        if "exceptionDetails" in result:
            raise ScriptError(result["exceptionDetails"].get("exception", {}).get("description", result))
        return result["result"].get("value")

    def wait_for(self, script, patience=20):
        """The script's first value that counts as true. While it throws, the page isn't that far yet."""
        def value():
            try:
                return self.run(script)
            except ScriptError:
                return None
        return processes.wait_until(value, script, patience)

    def wait_for_view(self, name):
        """Of our own page, "sign-in" or "main", in the window of its size, which follows a moment later."""
        is_small = json.dumps(name == "sign-in")
        self.wait_for(f"document.querySelector('#root').dataset.view == '{name}' && innerWidth < 455 == {is_small}")

    def sign_in(self, login_id, password="trial"):
        """By the form, as people do."""
        self.fill_in_sign_in(login_id, password)
        self.click("#sign-in-button")

    def fill_in_sign_in(self, login_id, password="trial"):
        self.wait_for_view("sign-in")
        for field, text in (("#user-id", login_id), ("#password", password)):
            self.run(f"document.querySelector('{field}').select()")
            self.type(text)

    def ask(self, action, **details):
        """How the program answers this request of the page: ["Resolve", its answer] or ["Reject", the error]."""
        request = json.dumps(details | {"action": action})
        return self.run(f"""new Promise((settle) => {{
            for (const outcome of ['Resolve', 'Reject'])
                window[`_{action}${{outcome}}`] = (value) => settle([outcome, value]);
            WindowsBridge.postMessage({json.dumps(request)});
        }})""")

    def answer(self, action, **details):
        """The program's answer to this request, which it must not refuse."""
        outcome, answer = self.ask(action, **details)
        if outcome != "Resolve":
            raise ScriptError(f"{action}: {answer}")
        return answer

    def click(self, selector, button="left"):
        self.click_at(self.aim_at(selector), button)

    def click_at(self, place, button="left"):
        self._use_mouse("mousePressed", place, button)
        self._use_mouse("mouseReleased", place, button)

    @contextlib.contextmanager
    def pressed(self, selector):
        """The mouse button is held there until the end."""
        place = self.aim_at(selector)
        self._use_mouse("mousePressed", place)
        yield
        self._use_mouse("mouseReleased", place)

    def drag(self, selector, target):
        """From the middle of one element to that of the other."""
        begin, end = self.aim_at(selector), self.aim_at(target)
        for kind, place in (("mousePressed", begin), ("mouseMoved", end), ("mouseReleased", end)):
            self._use_mouse(kind, place)

    def aim_at(self, selector):
        """Its middle, once it is shown and stands still, as it does when people aim at it."""
        return self.run(f"""(async () => {{
            for (let before; ; await new Promise((next) => setTimeout(next, 50))) {{
                const element = document.querySelector({json.dumps(selector)});  // the page may draw it anew
                element.scrollIntoViewIfNeeded();
                const box = element.getBoundingClientRect();
                const middle = [box.x + box.width / 2, box.y + box.height / 2];
                if (box.width > 0 && String(middle) == before) return middle;
                before = String(middle);
            }}
        }})()""")

    def _use_mouse(self, kind, place, button="left"):
        x, y = place
        self.command("Input.dispatchMouseEvent", type=kind, x=x, y=y, button=button, clickCount=1)

    def click_when_there(self, selector):
        self.wait_for(f"document.querySelector({json.dumps(selector)}) != null")
        self.click(selector)

    def type(self, text):
        self.command("Input.insertText", text=text)

    def press(self, key):
        self.command("Input.dispatchKeyEvent", type="keyDown", key=key)

    def take_picture(self, file):
        with open(file, "wb") as picture:
            picture.write(base64.b64decode(self.command("Page.captureScreenshot")["data"]))

    def command(self, method, **parameters):
        """Any command of the debugging protocol."""
        self._commands += 1
        self._send(json.dumps({"id": self._commands, "method": method, "params": parameters}))
        while (answer := json.loads(self._receive())).get("id") != self._commands:
            pass
        if "error" in answer:
            raise ScriptError(f"{method}: {answer['error']['message']}")
        return answer["result"]

    def _send(self, text):
        body, mask = text.encode(), os.urandom(4)
        length = bytes([0x80 | len(body)]) if len(body) < 126 else (
            struct.pack(">BH", 0xFE, len(body)) if len(body) < 65536 else struct.pack(">BQ", 0xFF, len(body)))
        masked = bytes(byte ^ mask[i % 4] for i, byte in enumerate(body))
        self._socket.sendall(b"\x81" + length + mask + masked)

    def _receive(self):
        text = b""
        while True:
            first, length = self._stream.read(2)
            if length >= 126:
                length = int.from_bytes(self._stream.read(2 if length == 126 else 8), "big")
            text += self._stream.read(length)
            if first & 0x80:
                return text


def find_page(port, address_part):
    """What the engine says of it, None while there is none."""
    try:
        with urllib.request.urlopen(f"http://{HOST}:{port}/json", timeout=5) as answer:
            targets = json.load(answer)
    except OSError:
        return None  # the program is still starting
    return next((t for t in targets if t["type"] == "page" and address_part in t["url"]), None)
