"""A desktop's file manager, as far as programs can tell: it prints which files it was asked to show."""

import asyncio

from dbus_next.aio import MessageBus
from dbus_next.service import ServiceInterface, method


class FileManager(ServiceInterface):
    def __init__(self):
        super().__init__("org.freedesktop.FileManager1")

    @method()
    def ShowItems(self, addresses: "as", startup_id: "s"):
        print(*addresses, flush=True)


async def main():
    bus = await MessageBus().connect()
    bus.export("/org/freedesktop/FileManager1", FileManager())
    await bus.request_name("org.freedesktop.FileManager1")
    print("ready", flush=True)
    await bus.wait_for_disconnect()


asyncio.run(main())
