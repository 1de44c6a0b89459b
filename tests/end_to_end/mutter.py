"""GNOME's measure of how long nobody has touched anything, as far as programs can tell: the milliseconds that stand in the
file whose path it gets."""

import asyncio
import sys
from pathlib import Path

from dbus_next.aio import MessageBus
from dbus_next.service import ServiceInterface, method


class IdleMonitor(ServiceInterface):
    def __init__(self):
        super().__init__("org.gnome.Mutter.IdleMonitor")

    @method()
    def GetIdletime(self) -> "t":
        return int(Path(sys.argv[1]).read_text())


async def main():
    bus = await MessageBus().connect()
    bus.export("/org/gnome/Mutter/IdleMonitor/Core", IdleMonitor())
    await bus.request_name("org.gnome.Mutter.IdleMonitor")
    print("ready", flush=True)
    await bus.wait_for_disconnect()


asyncio.run(main())
