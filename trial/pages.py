"""The web front end, where the messenger looks for it. The fault {"pages": "silent"} keeps everybody waiting for it."""

import mimetypes
import time
from pathlib import Path

from trial.web import Answer

FOLDER = Path(__file__).parent / "page"
ADDRESS = "/static/qz/"


def join(organisation):
    def serve(request):
        while organisation.faults.get("pages") == "silent":
            time.sleep(0.05)
        return find(request.path)

    organisation.web.serve(ADDRESS, serve)


def find(path):
    file = (FOLDER / path.removeprefix(ADDRESS)).resolve()
    if not file.is_relative_to(FOLDER) or not file.is_file():
        return Answer(404)
    kind = mimetypes.guess_type(file.name)[0] or "application/octet-stream"
    if kind.startswith("text/"):
        kind += "; charset=utf-8"
    return Answer(200, file.read_bytes(), kind, {"Cache-Control": "no-cache"})
