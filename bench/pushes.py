"""How long a colleague's message travels from the server's socket to the event in the page. Beside it, the same push as
a bare client reads it."""

import asyncio
import json
import socket
import ssl
import statistics
import threading
import time

from trial.kel import HI, WELCOME
from trial.people import now_ms
from trial.rooms import CHAT_SENT

MESSAGE = "push "

LISTEN = """
    window.arrivals = {};
    addEventListener('message', ({ data }) => {
        const now = performance.now();
        const text = data.event === 'kelPush' && data.data?.contents;
        if (text && text.startsWith('push ')) arrivals[text.slice(5)] = now;
    });
"""


class Pushes:
    """To the page, where "hana" is signed in or will be, and to the bare client."""

    def __init__(self, organisation, page):
        page.run(LISTEN)
        self._page, self._kel = page, organisation.kel
        self._bare = BareClient(organisation)
        self._sent = {}  # when each went into the sockets

    def send(self):
        number = len(self._sent)

        async def send():
            begin = time.monotonic()
            self._kel.push(["u1", self._bare.user_id], CHAT_SENT, {
                "channelCode": "r1", "chatCode": str(now_ms() * 1000 + number), "sendUserId": "u2", "chatType": 1,
                "contents": f"{MESSAGE}{number}", "sendDate": now_ms()})
            return begin
        self._sent[str(number)] = asyncio.run_coroutine_threadsafe(send(), self._kel.loop).result()

    def measure(self):
        """How long they took, in ms: ours, and those of the bare client."""
        self._page.wait_for(f"Object.keys(arrivals).length == {len(self._sent)}", patience=60)
        offset = compare_clocks(self._page)
        arrivals = self._page.run("arrivals")
        return ([arrivals[number] + offset - 1000 * begin for number, begin in self._sent.items()],
                [1000 * (self._bare.arrivals[number] - begin) for number, begin in self._sent.items()])


class BareClient:
    """Another member of the room, who reads frames and nothing else."""

    def __init__(self, organisation):
        self.arrivals = {}
        person, tokens = organisation.people.log_in("sena", "trial")
        self.user_id = person.user_id
        host, port = organisation.addresses["kel"].split(":")
        line = socket.create_connection((host, int(port)))
        line = ssl.create_default_context(cafile=organisation.addresses["authority"]).wrap_socket(
            line, server_hostname=host)
        self._stream = line.makefile("rb")
        self._stream.read(len(WELCOME))
        body = json.dumps({"userId": self.user_id, "accessToken": tokens.access}).encode()
        line.sendall(HI.to_bytes(2, "big") + len(body).to_bytes(3, "big") + (1).to_bytes(3, "big") + body)
        threading.Thread(target=self._read, daemon=True).start()

    def _read(self):
        while header := self._stream.read(8):
            body = json.loads(self._stream.read(int.from_bytes(header[2:5], "big")))
            now = time.monotonic()
            if body.get("contents", "").startswith(MESSAGE):
                self.arrivals[body["contents"].removeprefix(MESSAGE)] = now


def compare_clocks(page):
    """What to add to the page's time, in ms, for ours: by the quickest of many questions."""
    def ask():
        begin = time.monotonic()
        there = page.run("performance.now()")
        end = time.monotonic()
        return end - begin, 500 * (begin + end) - there
    return min(ask() for _ in range(50))[1]


def percentile_99(times):
    return statistics.quantiles(times, n=100)[98]


def report(figure, name, value_of, times):
    our_value, bare_value = map(value_of, times)
    print(f"{name}: {len(times[0])} pushes, {our_value:.2f} ms, bare {bare_value:.2f} ms", flush=True)
    print("figure", figure, f"{our_value:.2f}", f"{bare_value:.2f}", f"{our_value / bare_value:.3f}", sep="\t")
