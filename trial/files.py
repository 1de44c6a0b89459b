"""Files that people send: in one request or in chunks, and back with ranges. They lie in the organisation's folder.

Tests find a file's bytes by `organisation.files.path_of(file_id)`.
"""

import json
import re
import uuid
from pathlib import Path

from trial.rest import RestError
from trial.web import Answer, FilePart


def join(organisation):
    organisation.files = Files(organisation.folder / "files")
    files, rest = organisation.files, organisation.rest
    rest.serve_below("/api/media/file/upload", files.upload)
    rest.serve_below("/api/file/upload", files.upload)
    rest.serve_below("/api/media/file/upload/thumb", files.upload_thumbnail)
    rest.serve_below("/api/media/photo/upload", files.upload)
    rest.serve_below("/api/file/upload/init", files.begin)
    rest.serve_below("/api/file/upload/status/", files.tell_chunks)
    rest.serve_below("/api/file/upload/chunk", files.upload_chunk)
    rest.serve_below("/api/file/upload/complete/", files.complete)
    for path in ("/api/media/file/download/", "/api/file/download/"):
        rest.serve_below(path, files.download)


class Files:
    def __init__(self, folder):
        self._folder = Path(folder)
        self._folder.mkdir(exist_ok=True)
        self._names = {}
        self._open = {}  # uploads in chunks: name and size, chunk size and the indices that have come, by session id

    def path_of(self, file_id):
        return self._folder / file_id

    def add(self, name, content, file_id=None):
        """Without an upload. Returns what the server says of a file, as chats carry it in "additional"."""
        file_id = file_id or uuid.uuid4().hex
        self.path_of(file_id).write_bytes(content)
        self._names[file_id] = name
        return self._describe(file_id)

    def add_photo(self, name, content, thumbnail, file_id=None):
        """The same for a photo and its small picture."""
        photo = self.add(name, content, file_id)
        small = self.add(f"thumb_{name}", thumbnail, f"{photo['fileId']}-small")["fileId"]
        return photo | {"thumbnail": f"/api/media/file/download/thumb/{small}"}

    def upload(self, _, request):
        return self._describe(self.store_form(request)[0])

    def upload_thumbnail(self, _, request):
        return {"url": f"/api/media/file/download/thumb/{self.store_form(request)[0]}"}

    def begin(self, _, request):
        wanted = json.loads(request.body)
        for session, known in self._open.items():
            if known["wanted"] == wanted:
                return {"sessionId": session}
        session = uuid.uuid4().hex
        self._open[session] = {"wanted": wanted, "chunks": set()}
        self.path_of(session).touch()
        return {"sessionId": session}

    def tell_chunks(self, _, request):
        return {"completedChunks": sorted(self._find_session(request)["chunks"])}

    def upload_chunk(self, _, request):
        file_id, texts = self.store_form(request)
        index, session = int(texts["chunkIndex"]), texts["sessionId"]
        upload = self._open[session]
        with open(self.path_of(session), "r+b") as file:
            file.seek(index * upload["wanted"]["chunkSize"])
            file.write(self.path_of(file_id).read_bytes())
        self.path_of(file_id).unlink()
        upload["chunks"].add(index)
        return {}

    def complete(self, _, request):
        upload = self._find_session(request)
        session = request.path.rpartition("/")[2]
        wanted = upload["wanted"]
        if len(upload["chunks"]) != wanted["totalChunks"]:
            raise RestError(409, 409, "Chunks are missing")
        del self._open[session]
        self._names[session] = wanted["fileName"]
        return self._describe(session)

    def download(self, _, request):
        """What begins behind the file's end is answered by 416 and the file's size."""
        path = self.path_of(request.path.rpartition("/")[2])
        if not path.is_file():
            raise RestError(404, 404, "There is no such file")
        size = path.stat().st_size
        begin = re.fullmatch(r"bytes=(\d+)-", request.headers.get("Range", ""))
        if not begin:
            return Answer(200, FilePart(path, 0, size), "application/octet-stream")
        offset = int(begin[1])
        if offset >= size:
            return Answer(416, b"", headers={"Content-Range": f"bytes */{size}"})
        return Answer(206, FilePart(path, offset, size - offset), "application/octet-stream",
                      {"Content-Range": f"bytes {offset}-{size - 1}/{size}"})

    def _describe(self, file_id):
        url = f"/api/media/file/download/{file_id}"
        return {"fileId": file_id, "url": url, "fileUrl": url, "fileName": self._names[file_id],
                "fileSize": self.path_of(file_id).stat().st_size}

    def _find_session(self, request):
        session = request.path.rpartition("/")[2]
        if session not in self._open:
            raise RestError(404, 404, "There is no such upload")
        return self._open[session]

    def store_form(self, request):
        """The new file's id and the form's texts. The file is the form's last part."""
        boundary = request.headers["Content-Type"].partition("boundary=")[2].encode()
        ending = b"\r\n--" + boundary + b"--\r\n"
        texts = {}
        while True:
            name, file_name = self._read_part_head(request, boundary)
            if file_name is not None:
                break
            texts[name] = request.read_line().removesuffix(b"\r\n").decode()
        file_id = uuid.uuid4().hex
        with open(self.path_of(file_id), "wb") as file:
            while request.left > len(ending):
                file.write(request.read(min(1 << 16, request.left - len(ending))))
        if request.read() != ending:
            raise RestError(400, 400, "The form doesn't end as it should")
        self._names[file_id] = file_name
        return file_id, texts

    @staticmethod
    def _read_part_head(request, boundary):
        if request.read_line() != b"--" + boundary + b"\r\n":
            raise RestError(400, 400, "A part of the form is missing")
        head = b""
        while (line := request.read_line()).strip():
            head += line
        names = dict(re.findall(r'(name|filename)="([^"]*)"', head.decode()))
        return names["name"], names.get("filename")
