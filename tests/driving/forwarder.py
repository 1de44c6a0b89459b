"""Stands between the program and a server, as a firewall does."""

import contextlib
import socket
import threading


class Forwarder:
    """Forwards to this port on 127.0.0.1 until `close()`. `port` is its own."""

    def __init__(self, target_port):
        self._target = target_port
        self._generation = 0
        self._server = socket.create_server(("127.0.0.1", 0))
        self.port = self._server.getsockname()[1]
        threading.Thread(target=self._accept, daemon=True).start()

    def forget_connections(self):
        """Swallows from now on what comes on those that stand, in both directions. They stay open."""
        self._generation += 1

    def close(self):
        with contextlib.suppress(OSError):  # closed before
            self._server.shutdown(socket.SHUT_RDWR)
        self._server.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def _accept(self):
        with contextlib.suppress(OSError):  # closed
            while True:
                client, _ = self._server.accept()
                server = socket.create_connection(("127.0.0.1", self._target))
                for way in ((client, server), (server, client)):
                    threading.Thread(target=self._forward, args=(*way, self._generation), daemon=True).start()

    def _forward(self, source, target, generation):
        with source, contextlib.suppress(OSError):
            while data := source.recv(65536):
                if generation == self._generation:
                    target.sendall(data)
            if generation == self._generation:
                target.shutdown(socket.SHUT_WR)
