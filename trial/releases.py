"""The releases of the organisation's messenger: signed packages, the feed that names them, and the policy that says
which versions people should have. `organisation.releases` publishes them."""

import base64
import json
import subprocess
import zipfile

from trial.web import Answer, FilePart

FEED, POLICY = "/releases/linux/", "/releases/policy/version.json"
SETUP = "MorvaneTalk-Setup.run"


def join(organisation):
    organisation.releases = Releases(organisation)


class Releases:
    def __init__(self, organisation):
        self._organisation = organisation
        self._folder = organisation.folder / "releases"
        self._folder.mkdir(exist_ok=True)
        self._address = organisation.web.address
        self.key = organisation.folder / "signing-key.pem"
        if not self.key.exists():
            make_key(self.key)
        self.offered = []  # as the feed has them
        self.setup_address = self._address + FEED + SETUP
        self.pause = 0  # seconds before each 64 KiB of a package, as on a slow line
        self.policy = {"latestVersion": "", "minSupportedVersion": "", "releaseNotes": ""}
        organisation.web.serve(FEED, self._serve)
        organisation.web.serve(POLICY, lambda _: Answer(body=json.dumps(self.policy).encode()))

    @property
    def settings(self):
        """For the messenger's update.json."""
        return {"updateUrl": self._address + FEED, "policyUrl": self._address + POLICY,
                "publicKey": public_key(self.key)}

    def publish(self, program, version, key=None):
        """Offers the program in this folder, which says itself which version it is. Returns the package."""
        package = self._folder / f"MorvaneTalk-{version}-full.nupkg"
        package.unlink(missing_ok=True)
        pack(program, package)
        sign(package, key or self.key)
        self.offered.append({"version": version, "file": package.name})
        self.policy["latestVersion"] = version
        return package

    def publish_setup(self, code, program):
        """Offers the setup program to those who can't update themselves."""
        return self.make_setup(code, program, self._folder / SETUP)

    def make_setup(self, code, program, target):
        """The setup program: its code, the package behind it, and one signature."""
        target.write_bytes(code.read_bytes())
        target.chmod(0o755)
        pack(program, target)
        sign(target, self.key)
        return target

    def _serve(self, request):
        self._organisation.heard.append(f"{request.method} {request.path}")
        name = request.path.removeprefix(FEED)
        if name == "feed.json":
            return Answer(body=json.dumps({"releases": self.offered}).encode())
        package = self._folder / name
        if name not in [SETUP, *(release["file"] for release in self.offered)] or not package.exists():
            return Answer(404)
        return Answer(body=FilePart(package, 0, package.stat().st_size), kind="application/octet-stream",
                      pause=self.pause)


def make_key(path):
    _openssl("genpkey", "-algorithm", "ed25519", "-out", path)


def public_key(key):
    return base64.b64encode(_openssl("pkey", "-in", key, "-pubout", "-outform", "DER")[-32:]).decode()


def sign(path, key):
    """Puts the signature behind the file's contents."""
    signature = _openssl("pkeyutl", "-sign", "-rawin", "-inkey", key, "-in", path)
    with path.open("ab") as file:
        file.write(signature + b"MTSIG001")


def pack(program, archive):
    """Behind what the file holds already."""
    with zipfile.ZipFile(archive, "a", zipfile.ZIP_DEFLATED, compresslevel=1) as package:
        for file in program.rglob("*"):
            if file.is_file():
                package.write(file, "lib/app" / file.relative_to(program))


def _openssl(*arguments):
    return subprocess.run(["openssl", *map(str, arguments)], check=True, capture_output=True).stdout
