"""Files of 1 GiB on their way through the messenger, and beside it through bare libcurl, with the same server."""

import json
import os
import subprocess

from bench.start.bare_page import BUILD

SIZE = 1 << 30

# Gives how many seconds it took, and the last event.
RUN = """(request, kind) => new Promise((settle, fail) => {
    const begin = performance.now();
    addEventListener('message', function listen({ data }) {
        if (data.event === `${kind}Failed`) fail(new Error(data.error));
        if (data.event !== `${kind}Completed`) return;
        removeEventListener('message', listen);
        settle([(performance.now() - begin) / 1000, data]);
    });
    WindowsBridge.postMessage(JSON.stringify(request));
})"""


class Transfer:
    def __init__(self, organisation, folder):
        self._organisation, self._folder = organisation, folder

    def _run(self, page, kind, **request):
        return page.run(f"({RUN})({json.dumps(request)}, '{kind}')")

    def _run_bare(self, way, path, file):
        """Seconds, and by how many MB its memory grew."""
        _, tokens = self._organisation.people.log_in("duri", "trial")
        addresses = self._organisation.addresses
        output = subprocess.check_output([BUILD / "bin/bare_transfer", way, addresses["rest"] + path, tokens.access,
                                          addresses["authority"], file])
        return map(float, output.split())


class Download(Transfer):
    def __init__(self, organisation, folder):
        super().__init__(organisation, folder)
        self._url = organisation.files.add("large.bin", b"")["fileUrl"]
        os.truncate(organisation.files.path_of(self._url.rpartition("/")[2]), SIZE)

    def run_ours(self, page):
        seconds, end = self._run(page, "fileDownload", action="downloadFile", url=self._url)
        take_away(end["path"])
        return seconds

    def run_bare(self):
        target = self._folder / "bare"
        seconds, _ = self._run_bare("get", self._url, target)
        take_away(target)
        return seconds


class Upload(Transfer):
    def __init__(self, organisation, folder, size=SIZE):
        super().__init__(organisation, folder)
        self._size, self._file = size, folder / "large.bin"
        self._file.touch()
        os.truncate(self._file, size)

    def run_ours(self, page):
        seconds, end = self._run(page, "fileUpload", action="uploadFile", nativeTempId=str(self._file))
        take_away(self._organisation.files.path_of(end["result"]["fileId"]), self._size)
        return seconds

    def run_bare(self):
        return self.measure_bare()[0]

    def measure_bare(self):
        seconds, growth = self._run_bare("send", "/api/media/file/upload", self._file)
        newest = max(self._organisation.files.path_of("").iterdir(), key=lambda file: file.stat().st_mtime_ns)
        take_away(newest, self._size)
        return seconds, growth


def take_away(path, size=SIZE):
    if os.path.getsize(path) != size:
        raise RuntimeError(f"{path} isn't whole")
    os.remove(path)
