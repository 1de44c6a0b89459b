"""Servers with standing connections have an event loop, on a thread of its own."""

import asyncio
import functools
import threading


class EventLoop:
    """Runs from construction on."""

    def __init__(self):
        self._started = set()
        self.loop = asyncio.new_event_loop()
        self.thread = threading.Thread(target=self.loop.run_forever, daemon=True)
        self.thread.start()

    def run(self, coroutine):
        """Its result. Any other thread."""
        return asyncio.run_coroutine_threadsafe(coroutine, self.loop).result()

    def spawn(self, coroutine):
        """Any thread, which doesn't wait for it."""
        future = asyncio.run_coroutine_threadsafe(coroutine, self.loop)
        self._started.add(future)  # the loop itself forgets it
        future.add_done_callback(self._started.discard)


def on_own_thread(method):
    """The method of an `EventLoop` runs where the connections live, whoever calls it, and is done when the call returns."""
    @functools.wraps(method)
    def call(self, *arguments, **named):
        async def run():
            return method(self, *arguments, **named)
        if threading.current_thread() is self.thread:
            return method(self, *arguments, **named)
        return self.run(run())
    return call
