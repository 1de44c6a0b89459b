"""How files travel in a remote-control session: one after the other in one stream of bytes.

A set of files is a dict here: by name, with "/" between folders, the bytes of a file and None for a folder.
"""

import hashlib
import struct

MAGIC = b"QZF1"
ENTRY = ">BHQ"  # whether it is a folder, the size of its name, and that of its content


def pack(files):
    container = MAGIC + struct.pack(">I", len(files))
    for name, content in files.items():
        container += _describe(name, content) + name.encode() + (content or b"")
    return container


def unpack(container):
    """The same set. Fails when anything isn't as it should be."""
    magic, count = struct.unpack_from(">4sI", container)
    files, place = {}, 8
    for _ in range(count):
        is_folder, name_size, size = struct.unpack_from(ENTRY, container, place)
        place += struct.calcsize(ENTRY)
        name = container[place:place + name_size].decode()
        place += name_size
        files[name] = None if is_folder else container[place:place + size]
        place += size
    if magic != MAGIC or place != len(container):
        raise ValueError("This is no file container")
    return files


def digest(data):
    return hashlib.sha256(b"\3" + data).hexdigest()


def digest_names(files):
    """What an offer says of the set, before any content flows."""
    return digest(b"QZFM" + struct.pack(">I", len(files)) + b"".join(
        _describe(name, content) + name.encode() for name, content in files.items()))


def _describe(name, content):
    return struct.pack(ENTRY, content is None, len(name.encode()), len(content or b""))
