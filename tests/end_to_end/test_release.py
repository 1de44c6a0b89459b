"""What script/release refuses, because people have the last release already, and what its Debian package's menu entry
starts."""

import json
import subprocess
import tempfile
import unittest
import zipfile
from pathlib import Path

from script.release import SETUP, START, Refusal, check_against_last_release, public_key, read_json
from trial.releases import make_key


class ReleaseTest(unittest.TestCase):
    def setUp(self):
        self.organisation = Path(self.enterContext(tempfile.TemporaryDirectory(prefix="morvane")))
        (self.organisation / "releases").mkdir()
        make_key(self.organisation / "signing-key.pem")

    def check(self, last_ini, new_ini, version="1.1"):
        with zipfile.ZipFile(self.organisation / "releases/last", "w") as last:
            last.writestr("lib/app/app.ini", last_ini)
            last.writestr("lib/app/update.json", json.dumps({"publicKey": self.known_key}))
        (self.organisation / "app.ini").write_text(new_ini)
        check_against_last_release(self.organisation, [{"version": "1.0", "file": "last"}], version)

    def test_a_release_that_would_lock_people_out_is_refused(self):
        self.known_key = public_key(self.organisation / "signing-key.pem")
        ini = "[app]\nkey=other\n[Store]\nKey = abc\n[store]\nkey=second\n"
        self.check(ini, ini.replace("other", "another").replace("second", "third"))
        self.check("", "")
        for new_ini in (ini.replace("abc", "abd"), ini.replace("Key", ";Key").replace("second", "abcd"), ""):
            with self.subTest(new_ini), self.assertRaisesRegex(Refusal, "store key"):
                self.check(ini, new_ini)
        for version in ("1.0", "0.10"):
            with self.subTest(version), self.assertRaisesRegex(Refusal, "VERSION"):
                self.check(ini, ini, version)

        make_key(self.organisation / "signing-key.pem")
        with self.assertRaisesRegex(Refusal, "signing-key.pem"):
            self.check(ini, ini)

    def test_a_file_that_people_edit_is_read_or_named(self):
        edited = self.organisation / "releases/version.json"
        edited.write_text('{"latestVersion": "1.0"}', "utf-8-sig")
        self.assertEqual(read_json(edited, {}), {"latestVersion": "1.0"})
        edited.write_text('{"latestVersion": "1.0",}')
        with self.assertRaisesRegex(Refusal, "releases/version.json"):
            read_json(edited, {})

    def test_the_menu_entry_installs_the_messenger_and_then_opens_it(self):
        def write_program(path, contents):
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(contents)
            path.chmod(0o755)
            return path

        start = write_program(self.organisation / "lib/start", START)
        data = self.organisation / "한 사람"
        write_program(start.parent / SETUP, "#!/bin/sh\necho the setup")
        for what in ("the setup", "the messenger"):
            self.assertEqual(subprocess.check_output([start], text=True, env={"XDG_DATA_HOME": data}).strip(), what)
            write_program(data / "MorvaneTalk/current/Morvane-Talk", "#!/bin/sh\necho the messenger")
