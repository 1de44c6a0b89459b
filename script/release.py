"""Makes a release of the messenger for an organisation, from the release build and a folder of the organisation's:

  app.ini            settings of its installations. Its store key must never change
  update.json        "updateUrl", where its people's messengers look for releases
  signing-key.pem    signs all releases: openssl genpkey -algorithm ed25519 -out signing-key.pem
  next-signing-key.pem  when there is one, messengers know it from this release on: take it for the next one
  Skins/, launcher.png  optional: icons, and the picture that people see while an update comes

Releases land in the folder "releases" there, which the web server at "updateUrl" serves as it is. Once an administrator
has installed its Debian package on a PC, people install the messenger from the menu. MorvaneTalk-Setup.run does the same
where the libraries are that the package depends on; a fresh Debian lacks them, and there it does nothing.

The file version.json there settles who gets which release: "latestVersion" is offered to everybody, and versions below
"minSupportedVersion" don't go on without it. Pages can show the "releaseNotes". Each release changes the first of these
only. An organisation that keeps this file elsewhere names its address in update.json as "policyUrl"."""

import argparse
import base64
import json
import os
import shutil
import subprocess
import sys
import tempfile
import zipfile
from pathlib import Path

PROJECT = Path(__file__).resolve().parents[1]
BUILD = PROJECT / "build/release"
PROGRAMS = ["Morvane-Talk", "qz_remote", "Update", "MorvaneTalk-Setup"]
NAME = "MorvaneTalk"
SETUP = f"{NAME}-Setup.run"
MARK = b"MTSIG001"
FEED, POLICY = "feed.json", "version.json"


class Refusal(Exception):
    pass


def run(*command, **how):
    return subprocess.run(command, check=True, stdout=subprocess.PIPE, **how).stdout


def sign(path, key):
    """Puts the signature behind the file."""
    signature = run("openssl", "pkeyutl", "-sign", "-rawin", "-inkey", key, "-in", path)
    with open(path, "ab") as file:
        file.write(signature + MARK)


def public_key(key):
    return base64.b64encode(run("openssl", "pkey", "-in", key, "-pubout", "-outform", "DER")[-32:]).decode()


def read_json(file, default):
    """People may have edited it, with an editor that puts a byte order mark before it."""
    try:
        return json.loads(file.read_text("utf-8-sig")) if file.exists() else default
    except ValueError as error:
        raise Refusal(f"{file} can't be read: {error}") from error


def read_store_key(app_ini):
    """As the messenger reads it: in any case of letters, and the first one counts."""
    section = ""
    for line in map(str.strip, app_ini.decode("utf-8-sig").splitlines()):
        name, equals, value = line.partition("=")
        if line.startswith("["):
            section = line[1:].partition("]")[0].strip()
        elif equals and (section.casefold(), name.strip().casefold()) == ("store", "key"):
            return value.strip()
    return ""


def order(version):
    return [int(number) for number in version.split(".")]


def check_against_last_release(organisation, releases, version):
    """What an update must never do to people who have the messenger already."""
    if not releases:
        return
    newest = max((release["version"] for release in releases), key=order)
    if order(version) <= order(newest):
        raise Refusal(f"There is a release {newest} already: raise the project's VERSION in CMakeLists.txt above that.")
    with zipfile.ZipFile(organisation / "releases" / releases[-1]["file"]) as last:
        last_key = read_store_key(last.read("lib/app/app.ini"))
        known_key = json.loads(last.read("lib/app/update.json"))["publicKey"]
    if read_store_key((organisation / "app.ini").read_bytes()) != last_key:
        raise Refusal("The store key in app.ini isn't that of the last release: nobody could sign in any more.")
    if public_key(organisation / "signing-key.pem") != known_key:
        raise Refusal("The last release doesn't know the key in signing-key.pem: its messengers would refuse this one.")


def build(program):
    run("cmake", "--preset", "release", cwd=PROJECT)
    subprocess.run(["cmake", "--build", "--preset", "release", "--target", *PROGRAMS], cwd=PROJECT, check=True)
    run("cmake", "--install", BUILD, "--prefix", program)


def add_settings(organisation, program, key):
    """Makes it the program as it will lie on people's disks."""
    shutil.copy(organisation / "app.ini", program)
    if (organisation / "launcher.png").exists():
        shutil.copy(organisation / "launcher.png", program)
    if (organisation / "Skins").exists():
        shutil.copytree(organisation / "Skins", program / "Skins", dirs_exist_ok=True)
    settings = read_json(organisation / "update.json", {}) | {"publicKey": public_key(key)}
    if settings.get("updateUrl") and not settings.get("policyUrl"):
        settings["policyUrl"] = f"{settings['updateUrl'].rstrip('/')}/{POLICY}"
    (program / "update.json").write_text(json.dumps(settings, indent=4), "utf-8")
    sign(program / "Update", key)


def pack(program, archive):
    with zipfile.ZipFile(archive, "a", zipfile.ZIP_DEFLATED) as package:
        for file in sorted(program.rglob("*")):
            if file.is_file():
                package.write(file, "lib/app" / file.relative_to(program))


def make_setup(package, key, target):
    """A program that is a package, too: the package's zip behind its own code."""
    shutil.copy(BUILD / "bin/MorvaneTalk-Setup", target)
    with open(target, "ab") as setup:
        setup.write(package.read_bytes())
    sign(target, key)


MENU_ENTRY = f"""[Desktop Entry]
Type=Application
Name={NAME}
Comment=메신저
Exec=/usr/lib/morvanetalk/start
Icon=morvanetalk
StartupWMClass=Morvane-Talk
Categories=Network;
"""

# Whoever has the messenger has an entry of his own in place of that one, but many desktops see it only when he logs in
# the next time.
START = f"""#!/bin/sh
messenger="${{XDG_DATA_HOME:-$HOME/.local/share}}/{NAME}/current/Morvane-Talk"
if [ -x "$messenger" ]; then exec "$messenger"; fi
exec "$(dirname "$0")/{SETUP}"
"""

CONTROL = """Package: morvanetalk
Version: {version}
Architecture: {architecture}
Maintainer: MorvaneTalk <root@localhost>
Section: net
Priority: optional
Installed-Size: {size}
Depends: {libraries}, fonts-noto-cjk, qt6-translations-l10n, xdg-utils
Recommends: gnome-keyring
Description: Installer of the messenger MorvaneTalk
 Each user installs the messenger from the menu. It keeps itself up to date then.
"""


def name_libraries(program, work):
    """The Debian packages with the libraries of all programs. Desktops that need the module for PipeWire bring its own."""
    (work / "debian").mkdir()
    (work / "debian/control").write_text("Source: morvanetalk\n\nPackage: morvanetalk\nArchitecture: any\n")
    programs = [file for file in program.rglob("*") if file.is_file() and file.open("rb").read(4) == b"\x7fELF"
                and file.name != "qz_remote_pipewire.so"]
    programs.append(BUILD / "bin/MorvaneTalk-Setup")
    found = run("dpkg-shlibdeps", "-O", *[f"-e{file}" for file in programs], cwd=work, stderr=subprocess.DEVNULL)
    return found.decode().strip().removeprefix("shlibs:Depends=")


def name_debian_package(version):
    return f"morvanetalk_{version}_{run('dpkg', '--print-architecture').decode().strip()}.deb"


def make_debian_package(program, setup, version, work, target):
    root = work / "root"
    for source, place, mode in [(setup, f"usr/lib/morvanetalk/{SETUP}", 0o755),
                                (program / "icon.png", "usr/share/icons/hicolor/256x256/apps/morvanetalk.png", 0o644)]:
        (root / place).parent.mkdir(parents=True)
        shutil.copyfile(source, root / place)
        (root / place).chmod(mode)
    start = root / "usr/lib/morvanetalk/start"
    start.write_text(START)
    start.chmod(0o755)
    entry = root / f"usr/share/applications/{NAME}.desktop"
    entry.parent.mkdir()
    entry.write_text(MENU_ENTRY, "utf-8")
    (root / "DEBIAN").mkdir()
    (root / "DEBIAN/control").write_text(CONTROL.format(
        version=version, architecture=run("dpkg", "--print-architecture").decode().strip(),
        size=setup.stat().st_size // 1024 + 100, libraries=name_libraries(program, work)), "utf-8")
    run("dpkg-deb", "--root-owner-group", "--build", root, target)


def list_new_packages(last, new):
    """Those that a Debian package needs and the last one, if that is still there, didn't."""
    def list_needed(package):
        return {needed.split()[0] for needed in run("dpkg-deb", "--field", package, "Depends").decode().split(",")}

    return sorted(list_needed(new) - list_needed(last)) if last.exists() else []


def release(organisation, work):
    folder = organisation / "releases"
    releases = read_json(folder / FEED, {"releases": []})["releases"]
    policy = read_json(folder / POLICY, {"minSupportedVersion": "", "releaseNotes": ""})
    key = organisation / "signing-key.pem"
    next_key = organisation / "next-signing-key.pem"
    known_key = next_key if next_key.exists() else key
    program = work / "program"
    build(program)
    add_settings(organisation, program, known_key)
    version = (program / "version").read_text().strip()
    check_against_last_release(organisation, releases, version)

    package = work / f"{NAME}-{version}-full.nupkg"
    pack(program, package)
    setup = work / SETUP
    make_setup(package, known_key, setup)
    sign(package, key)
    debian_package = work / name_debian_package(version)
    make_debian_package(program, setup, version, work, debian_package)
    new_packages = releases and list_new_packages(
        folder / name_debian_package(releases[-1]["version"]), debian_package)

    folder.mkdir(exist_ok=True)
    for file in (package, setup, debian_package):
        shutil.move(file, folder / file.name)
    # Last: from here on messengers fetch it.
    for name, contents in ((FEED, {"releases": releases + [{"version": version, "file": package.name}]}),
                           (POLICY, policy | {"latestVersion": version})):
        (work / name).write_text(json.dumps(contents, indent=4, ensure_ascii=False), "utf-8")
        shutil.move(work / name, folder / name)
    print(f"Release {version} lies in {folder}")
    if new_packages:
        print(f"Before people can get it, their PCs need: apt-get install {' '.join(new_packages)}")


def main():
    options = argparse.ArgumentParser(prog="script/release", description=__doc__,
                                      formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("folder", type=Path, metavar="FOLDER")
    organisation = options.parse_args().folder.absolute()
    for name in ("app.ini", "update.json", "signing-key.pem"):
        if not (organisation / name).exists():
            raise Refusal(f"There is no {name} in {organisation}. See script/release --help.")
    os.umask(0o022)  # what is packed has its permissions from here
    # Beside the releases, so that they appear there whole.
    with tempfile.TemporaryDirectory(dir=organisation, prefix=".release-") as work:
        release(organisation, Path(work))


if __name__ == "__main__":
    try:
        main()
    except (Refusal, subprocess.CalledProcessError) as error:
        sys.exit(f"script/release: {error}")
