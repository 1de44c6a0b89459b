"""The organisation as a whole: one certificate authority, one web server, and the modules that join them."""

from pathlib import Path

from trial import (accounts, buddies, chat_changes, colleagues, conferences, controls, crashes, directory, disappearing,
                   documents, files, first_projects, histories, kel, notes, notifications, numbered_sync, ordinary_sync,
                   own_devices, pages, projects, relay, releases, remote_control, remote_host, rest, room_requests, rooms,
                   statuses)
from trial.certificates import Authority
from trial.people import People, now_ms
from trial.web import WebServer

MODULES = [controls, kel, rest, accounts, directory, buddies, rooms, disappearing, files, histories, room_requests,
           conferences, chat_changes, notes, notifications, ordinary_sync, numbered_sync, colleagues, statuses, documents,
           projects, first_projects, crashes, releases, relay, remote_control, remote_host, own_devices, pages]


class Organisation:
    """Listens from construction to `close()`, on 127.0.0.1 only."""

    def __init__(self, folder, port=0, people=3000, rooms=12, chats=200, numbered=False):
        self.authority = Authority(folder)
        self.people = People(Path(folder) / "tokens.json", people)
        self.folder = Path(folder)
        self.room_count, self.chat_count = rooms, chats
        # Where the changes are numbered, they count from 1 after each start: this tells clients so.
        self.generation = str(now_ms()) if numbered else None
        # What happened, by domain and user id: those events that belong to one person.
        self.streams = {}
        self.web = self._open_web(Path(folder) / "port", port)
        # What a client needs to know, by name. Printed as JSON by `python3 -m trial`.
        self.addresses = {"rest": self.web.address, "authority": str(self.authority.certificate)}
        self.at_close = [self.web.close]
        for module in MODULES:
            module.join(self)

    def _open_web(self, last_port, port):
        """On the port of the last time when none is asked for: clients remember the address."""
        if not port and last_port.exists():
            try:
                return WebServer(self.authority, int(last_port.read_text()))
            except OSError:
                pass  # taken by somebody else meanwhile
        web = WebServer(self.authority, port)
        last_port.write_text(str(web.port))
        return web

    def close(self):
        for close in self.at_close:
            close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()
