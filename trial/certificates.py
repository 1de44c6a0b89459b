"""The organisation's own certificate authority. Clients trust it by the ordinary means, never by switching a check
off: `SSL_CERT_FILE` names its certificate for OpenSSL, the NSS database in a home folder does so for web pages."""

import shutil
import ssl
import subprocess
from pathlib import Path


class Authority:
    """Made at first use, and kept in its folder."""

    def __init__(self, folder):
        self.folder = Path(folder).resolve()
        self.certificate = self.folder / "authority.pem"
        self._key = self.folder / "authority.key"
        if not self.certificate.exists():
            self.folder.mkdir(parents=True, exist_ok=True)
            _openssl("req", "-x509", *_NEW_KEY, "-subj", "/CN=Trial organisation", "-days", "3650",
                     "-keyout", self._key, "-out", self.certificate)

    def issue(self, name="server", hosts=("DNS:localhost", "IP:127.0.0.1"), days=30):
        """A new certificate for these hosts, as a file that holds its key too. With -1 days it ran out yesterday."""
        request, certificate = self.folder / f"{name}.csr", self.folder / f"{name}.pem"
        _openssl("req", "-new", *_NEW_KEY, "-subj", "/CN=Trial server", "-addext",
                 f"subjectAltName={','.join(hosts)}", "-keyout", certificate, "-out", request)
        signed = _openssl("x509", "-req", "-in", request, "-CA", self.certificate, "-CAkey", self._key,
                          "-days", str(days), "-copy_extensions", "copy")
        with certificate.open("ab") as file:
            file.write(signed)
        request.unlink()
        return certificate

    def server_context(self, **how):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self.issue(**how))
        return context

    def trust_in(self, home):
        """Web pages that run with this home folder trust the organisation from now on."""
        database = Path(home) / ".pki/nssdb"
        shutil.rmtree(database, ignore_errors=True)
        database.mkdir(parents=True)
        _run("certutil", "-N", "--empty-password", "-d", f"sql:{database}")
        _run("certutil", "-A", "-d", f"sql:{database}", "-n", "Trial organisation", "-t", "C,,",
             "-i", self.certificate)


_NEW_KEY = ("-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes")


def _openssl(*arguments):
    return _run("openssl", *arguments)


def _run(*command):
    done = subprocess.run(command, capture_output=True)
    if done.returncode != 0:
        raise RuntimeError(f"{command[0]} {command[1]}: {done.stderr.decode().strip()}")
    return done.stdout
