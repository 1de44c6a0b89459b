"""The organisation as a whole: one certificate authority, one web server, and the modules that join them."""

from trial import pages
from trial.certificates import Authority
from trial.web import WebServer

MODULES = [pages]


class Organisation:
    """Listens from construction to `close()`, on 127.0.0.1 only."""

    def __init__(self, folder, port=0):
        self.authority = Authority(folder)
        self.web = WebServer(self.authority, port)
        # What a client needs to know, by name. Printed as JSON by `python3 -m trial`.
        self.addresses = {"rest": self.web.address, "authority": str(self.authority.certificate)}
        for module in MODULES:
            module.join(self)

    def close(self):
        self.web.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()
