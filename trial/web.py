"""The HTTPS server that every module shares. Each path belongs to the handler with the longest prefix of it."""

import functools
import threading
import time
from dataclasses import dataclass, field
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path
from urllib.parse import parse_qs, unquote, urlsplit

EXPIRED = "expired.localhost"


class Request:
    def __init__(self, method, address, headers, stream):
        parts = urlsplit(address)
        self.method, self.path, self.query, self.headers = method, unquote(parts.path), parse_qs(parts.query), headers
        self.size = int(headers.get("Content-Length", 0))  # of the body
        self._stream, self._left = stream, self.size

    @functools.cached_property
    def body(self):
        """As a whole. Who expects large ones reads them piece by piece."""
        return self.read(self._left)

    def read(self, size=1 << 16):
        return self._note(self._stream.read(min(size, self._left)))

    def read_line(self):
        return self._note(self._stream.readline(self._left))

    @property
    def left(self):
        return self._left

    def _note(self, data):
        self._left -= len(data)
        return data


@dataclass
class FilePart:
    """A body that is read from the disk while it goes out."""
    path: Path
    offset: int
    size: int

    def __len__(self):
        return self.size

    def pieces(self):
        with open(self.path, "rb") as file:
            file.seek(self.offset)
            left = self.size
            while left > 0 and (piece := file.read(min(left, 1 << 16))):
                left -= len(piece)
                yield piece


@dataclass
class Answer:
    status: int = 200
    body: bytes | FilePart = b""
    kind: str = "application/json"
    headers: dict = field(default_factory=dict)
    is_cut_short: bool = False  # the connection breaks in the middle of the body
    is_stuck: bool = False  # nothing follows the middle of the body, until the client gives up
    pause: float = 0  # seconds before each piece of 64 KiB


class WebServer:
    """Listens on 127.0.0.1 from construction to `close()`. Handlers run on a thread for each connection.

    Other names for the same address show what clients must not fall for: https://elsewhere.localhost:PORT isn't in its
    certificate, and that of https://expired.localhost:PORT has run out.
    """

    def __init__(self, authority, port=0):
        self._handlers = {}
        self._server = _Server(("127.0.0.1", port), _Connection)
        self._server.answer = self._answer
        # The handshake belongs to the connection's own thread: a client that never speaks must not hold up others.
        context = authority.server_context()
        context.sni_callback = functools.partial(_choose_certificate, authority)
        self._server.socket = context.wrap_socket(
            self._server.socket, server_side=True, do_handshake_on_connect=False)
        self.port = self._server.server_address[1]
        self.address = f"https://localhost:{self.port}"
        threading.Thread(target=self._server.serve_forever, args=(0.05,), daemon=True).start()

    def serve(self, prefix, handler):
        """`handler(request)` returns an `Answer`."""
        self._handlers[prefix] = handler

    def stop_serving(self, prefix):
        del self._handlers[prefix]

    def set_patience(self, seconds):
        """After so long a silence the server closes a connection, also in the middle of an answer."""
        self._server.patience = seconds

    def close(self):
        self._server.shutdown()
        self._server.server_close()

    def _answer(self, request):
        matching = [prefix for prefix in self._handlers if request.path.startswith(prefix)]
        if not matching:
            return Answer(404)
        return self._handlers[max(matching, key=len)](request)


def _choose_certificate(authority, connection, host, _):
    if host == EXPIRED:
        connection.context = authority.server_context(name="expired-web", hosts=[f"DNS:{EXPIRED}"], days=-1)


class _Server(ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 100  # clients come many at once, and whoever finds no room waits for seconds
    patience = None

    def handle_error(self, request, client_address):
        pass  # A client that goes away in mid-sentence is an ordinary event.


class _Connection(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    @property
    def timeout(self):
        return self.server.patience

    def _serve(self):
        request = Request(self.command, self.path, self.headers, self.rfile)
        answer = self.server.answer(request)
        while request.left and request.read():
            pass  # what the handler didn't want to know
        self.send_response(answer.status)
        self.send_header("Content-Type", answer.kind)
        self.send_header("Content-Length", str(len(answer.body)))
        for name, value in answer.headers.items():
            self.send_header(name, value)
        self.end_headers()
        if answer.is_cut_short or answer.is_stuck:
            self._write(answer.body, len(answer.body) // 2, answer.pause)
            if answer.is_stuck:
                self.rfile.read(1)
            self.close_connection = True
        elif self.command != "HEAD":
            self._write(answer.body, len(answer.body), answer.pause)

    def _write(self, body, size, pause):
        for piece in body.pieces() if isinstance(body, FilePart) else [body]:
            time.sleep(pause)
            self.wfile.write(piece[:size])
            size -= len(piece)
            if size <= 0:
                return

    do_GET = do_HEAD = do_POST = do_PUT = do_DELETE = _serve

    def log_message(self, *_):
        pass
