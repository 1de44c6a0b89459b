"""The document store that the company has beside the messenger. Programs learn of it when somebody signs in.

Tests make it slow by `organisation.documents.pause`: the seconds before an answer, and before each 64 KiB of a document.
"""

import json
import time

from trial.web import Answer, FilePart


def join(organisation):
    documents = organisation.documents = Documents(organisation.files)
    organisation.settings |= {"docstore.provider": "papyra", "docstore.param.system-id": "trial",
                              "docstore.param.drive-id": "chats"}
    for name, serve in (("upload", documents.upload), ("download", documents.download), ("delete", documents.delete)):
        path = f"/documents/{name}"
        organisation.settings[f"docstore.url.{name}"] = organisation.addresses["rest"] + path
        organisation.web.serve(path, serve)


class Documents:
    def __init__(self, files):
        self._files = files
        self._places = {}  # by folder and name: the file's id
        self.pause = 0

    def upload(self, request):
        file_id, texts = self._files.store_form(request)
        time.sleep(self.pause)
        self._places[texts["folderPath"], texts["fileName"]] = file_id
        return describe("S", resDatas={"fileName": texts["fileName"]})

    def download(self, request):
        file_id = self._places.get(read_place(request))
        if not file_id:
            return describe("F", "문서가 없습니다.")
        path = self._files.path_of(file_id)
        return Answer(200, FilePart(path, 0, path.stat().st_size), "application/octet-stream", pause=self.pause)

    def delete(self, request):
        return describe("S" if self._places.pop(read_place(request), None) else "F")


def read_place(request):
    parameter = json.loads(request.body)["parameter"]
    return parameter["folderPath"], parameter["fileName"]


def describe(flag, message="", **more):
    return Answer(200, json.dumps({"header": {"resFlag": flag, "resDetailMsg": message}} | more).encode())
