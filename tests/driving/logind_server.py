"""The process behind `Logind`: it takes events on its standard input and says when each has been told."""

import asyncio
import os
import select
import sys

from dbus_next import PropertyAccess
from dbus_next.aio import MessageBus
from dbus_next.service import ServiceInterface, dbus_property, method, signal

ROOT = "/org/freedesktop/login1"
SESSION = f"{ROOT}/session/_31"
LONGEST_DELAY = 5


class Manager(ServiceInterface):
    def __init__(self):
        super().__init__("org.freedesktop.login1.Manager")
        self._delays = []
        self._blocks = []
        self.has_listener = asyncio.Event()

    @method()
    def Inhibit(self, what: "s", who: "s", why: "s", mode: "s") -> "h":
        ours, theirs = os.pipe()
        loop = asyncio.get_running_loop()
        loop.call_later(0.2, os.close, theirs)  # it has been sent by then
        if mode == "block":
            self._blocks.append((ours, f"{who} {what}"))
            return theirs
        self._delays.append(ours)
        loop.call_later(0.2, self.has_listener.set)  # and the program has subscribed to all events
        return theirs

    @signal()
    def PrepareForSleep(self, begins) -> "b":
        return begins

    @signal()
    def PrepareForShutdown(self, begins) -> "b":
        return begins

    def describe_blocks(self):
        """Those whose programs haven't closed their end of the pipe."""
        return ", ".join(block for ours, block in self._blocks if not select.select([ours], [], [], 0)[0])

    async def await_delays(self):
        """Until every program that holds sleep up has closed its end of the pipe."""
        for delay in self._delays:
            await asyncio.wait_for(asyncio.to_thread(os.read, delay, 1), LONGEST_DELAY)
            os.close(delay)
        self._delays.clear()


class User(ServiceInterface):
    def __init__(self):
        super().__init__("org.freedesktop.login1.User")

    @dbus_property(PropertyAccess.READ)
    def Display(self) -> "(so)":
        return ["1", SESSION]


class Session(ServiceInterface):
    def __init__(self):
        super().__init__("org.freedesktop.login1.Session")
        self._state = {"LockedHint": False, "Active": True}
        self.is_asleep = False  # nobody hears of changes then

    @dbus_property(PropertyAccess.READ)
    def LockedHint(self) -> "b":
        return self._state["LockedHint"]

    @dbus_property(PropertyAccess.READ)
    def Active(self) -> "b":
        return self._state["Active"]

    @method()
    def Lock(self):
        """As a desktop does that has a screen locker."""
        asyncio.get_running_loop().call_later(0.1, self.change, "LockedHint", True)

    def change(self, name, value):
        self._state[name] = value
        if not self.is_asleep:
            self.emit_properties_changed({name: value})


async def main():
    bus = await MessageBus(bus_address=os.environ["DBUS_SYSTEM_BUS_ADDRESS"], negotiate_unix_fd=True).connect()
    manager, session = Manager(), Session()
    bus.export(ROOT, manager)
    bus.export(f"{ROOT}/user/self", User())
    bus.export(SESSION, session)
    await bus.request_name("org.freedesktop.login1")

    events = {
        "sleep": lambda: manager.PrepareForSleep(True),
        "wake": lambda: manager.PrepareForSleep(False),
        "shutdown": lambda: manager.PrepareForShutdown(True),
        "stay": lambda: manager.PrepareForShutdown(False),
        "lock": lambda: session.change("LockedHint", True),
        "unlock": lambda: session.change("LockedHint", False),
        "leave": lambda: session.change("Active", False),
        "return": lambda: session.change("Active", True),
    }
    print("done", flush=True)
    while event := (await asyncio.to_thread(sys.stdin.readline)).strip():
        if event == "blocks":
            print(manager.describe_blocks(), flush=True)
            continue
        if event not in ("lock", "unlock"):  # who comes later can ask for these
            await manager.has_listener.wait()
        events[event]()
        if event in ("sleep", "shutdown"):
            await manager.await_delays()
        session.is_asleep = event == "sleep" or session.is_asleep and event != "wake"
        print("done", flush=True)


asyncio.run(main())
