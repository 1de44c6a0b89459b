"""The frames of standing connections: command (2 bytes), length of the body (3), id (3), all big-endian, and the body."""

import json

HEADER = 8  # bytes


def pack(command, frame_id, body):
    """The body is bytes, or what JSON can say."""
    if not isinstance(body, bytes):
        body = json.dumps(body, ensure_ascii=False).encode()
    return command.to_bytes(2, "big") + len(body).to_bytes(3, "big") + frame_id.to_bytes(3, "big") + body


def unpack_header(header):
    """Command, id, and length of the body."""
    return (int.from_bytes(header[:2], "big"), int.from_bytes(header[5:HEADER], "big"),
            int.from_bytes(header[2:5], "big"))
