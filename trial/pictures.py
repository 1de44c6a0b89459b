"""Photos as people send them."""

import struct
import zlib


def draw_landscape(width, height, place=0):
    """Hills before an evening sky, as a PNG. From another place they look different."""
    far, near = (0.3 + place * 0.37) % 1, (0.8 + place * 0.23) % 1
    rows = bytearray()
    for y in range(height):
        down = y / height
        sky = bytes((255 - int(60 * down), 214 - int(70 * down), 170 + int(40 * down)))
        row = sky * width
        for color, top, center, reach in ((b"\x6f\x8f\xc8", 0.45, far, 0.6), (b"\x2e\x6a\x72", 0.6, near, 0.9)):
            half = int(width * reach * max(0, down - top) ** 0.5)
            begin, end = max(0, int(width * center) - half), min(width, int(width * center) + half)
            if begin < end:
                row = row[:begin * 3] + color * (end - begin) + row[end * 3:]
        rows += b"\0" + row
    header = struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0)
    chunks = ((b"IHDR", header), (b"IDAT", zlib.compress(rows)), (b"IEND", b""))
    return b"\x89PNG\r\n\x1a\n" + b"".join(map(_make_chunk, chunks))


def _make_chunk(chunk):
    kind, data = chunk
    return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
