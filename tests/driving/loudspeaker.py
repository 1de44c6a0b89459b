"""A loudspeaker that only a recorder hears."""

import contextlib
import os
import subprocess
from pathlib import Path

import processes


class Loudspeaker:
    """There until `close()`. `environment` is what programs need to find it."""

    def __init__(self, folder):
        socket = Path(folder, "loudspeaker")
        self.environment = {"PULSE_SERVER": f"unix:{socket}"}
        self._recording = Path(folder, "recording")
        self._running = contextlib.ExitStack()
        try:
            self._start(folder, "pulseaudio", "-n", "--exit-idle-time=-1", "-L", "module-null-sink sink_name=speaker",
                        "-L", f"module-native-protocol-unix socket={socket}")
            processes.wait_until(socket.exists, "the loudspeaker is there")
            self._start(folder, "parec", "--device=speaker.monitor", "--latency-msec=50", self._recording)
            processes.wait_until(lambda: self._recording.exists() and self._recording.stat().st_size, "it is recorded")
        except BaseException:
            self.close()
            raise

    def close(self):
        self._running.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def has_sounded(self):
        return any(self._recording.read_bytes())  # silence is all zeros

    def _start(self, folder, *command):
        process = processes.start(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
                                  env=os.environ | self.environment | {"HOME": str(folder), "XDG_RUNTIME_DIR": str(folder)})
        self._running.callback(processes.stop, process)
