"""The two kinds of line that lead to the relay: programs speak frames over TLS, pages send each as a message of a
WebSocket."""

import asyncio
import base64
import contextlib
import hashlib

from trial import frames


class Line:
    """One standing connection, at either of its ends."""

    def __init__(self, reader, writer):
        self._reader, self._writer = reader, writer
        self._turns = asyncio.Lock()
        self.pause = 0  # seconds within each frame that goes out, which then comes in pieces

    async def open(self):
        """As the end that was called."""

    async def receive(self):
        """The next frame: command, id and body."""
        command, frame_id, length = frames.unpack_header(await self._reader.readexactly(frames.HEADER))
        return command, frame_id, await self._reader.readexactly(length)

    async def send(self, command, frame_id, body):
        """Done when there is room for the next one."""
        await self._write(frames.pack(command, frame_id, body))

    async def _write(self, data):
        async with self._turns:
            if self.pause:
                await self._write_piece(data[:5])
                await asyncio.sleep(self.pause)
                data = data[5:]
            await self._write_piece(data)

    async def _write_piece(self, data):
        if not self.is_open:
            raise ConnectionResetError
        self._writer.write(data)
        await self._writer.drain()

    @property
    def is_open(self):
        return not self._writer.is_closing()

    def close(self):
        self._writer.close()

    def drop(self):
        drop(self._writer)


def drop(writer):
    """Without a goodbye, as when a cable is pulled."""
    with contextlib.suppress(AttributeError):  # so Python says that the connection has gone already
        writer.transport.abort()


class Goodbye(Exception):
    """The other end has left for good."""


class WebSocket(Line):
    _MESSAGE, _GOODBYE, _PING, _PONG = 2, 8, 9, 10

    async def open(self):
        request = (await self._reader.readuntil(b"\r\n\r\n")).decode().split("\r\n")
        key = next(line.split(": ", 1)[1] for line in request if line.lower().startswith("sec-websocket-key: "))
        proof = base64.b64encode(hashlib.sha1(f"{key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11".encode()).digest())
        await self._write(b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                          b"Sec-WebSocket-Accept: " + proof + b"\r\n\r\n")

    async def receive(self):
        message = await self._receive_message()
        command, frame_id, length = frames.unpack_header(message)
        if len(message) != frames.HEADER + length:
            raise ConnectionAbortedError("A message isn't a frame")
        return command, frame_id, message[frames.HEADER:]

    async def _receive_message(self):
        message, is_last = b"", False
        while not is_last:
            first, second = await self._reader.readexactly(2)
            length = second & 0x7F
            if length > 125:
                length = int.from_bytes(await self._reader.readexactly(2 if length == 126 else 8), "big")
            mask = await self._reader.readexactly(4)
            part = _unmask(await self._reader.readexactly(length), mask)
            kind = first & 0xF
            if kind == self._GOODBYE:
                raise Goodbye
            if kind == self._PING:
                await self._write(bytes([0x80 | self._PONG, length]) + part)
            elif kind != self._PONG:
                message, is_last = message + part, first & 0x80
        return message

    async def send(self, command, frame_id, body):
        frame = frames.pack(command, frame_id, body)
        await self._write(bytes([0x80 | self._MESSAGE]) + _pack_length(len(frame)) + frame)


def _pack_length(length):
    if length < 126:
        return bytes([length])
    return b"\x7E" + length.to_bytes(2, "big") if length < 1 << 16 else b"\x7F" + length.to_bytes(8, "big")


def _unmask(data, mask):
    masks = (mask * (len(data) // 4 + 1))[:len(data)]
    return (int.from_bytes(data, "big") ^ int.from_bytes(masks, "big")).to_bytes(len(data), "big")
