"""How busy a program keeps the processor, with all its processes."""

import os
import time
from pathlib import Path

from processes import processes_of


def load_of(process_id, seconds):
    """The part of a core that it needs, while this time passes."""
    begin, before = time.monotonic(), _processor_seconds(process_id)
    time.sleep(seconds)
    return (_processor_seconds(process_id) - before) / (time.monotonic() - begin)


def _processor_seconds(process_id):
    ticks = 0
    for process in processes_of(process_id):
        fields = Path(f"/proc/{process}/stat").read_text().rpartition(")")[2].split()
        ticks += int(fields[11]) + int(fields[12])
    return ticks / os.sysconf("SC_CLK_TCK")
