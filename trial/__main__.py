import argparse
import json
import os
import signal
import stat
import sys
from pathlib import Path

from trial.organisation import Organisation


def wait_for_the_end():
    started_by_a_program = stat.S_ISFIFO(os.fstat(sys.stdin.fileno()).st_mode)
    if not started_by_a_program:
        signal.pause()
    while os.read(sys.stdin.fileno(), 4096):
        pass


def main():
    options = argparse.ArgumentParser(prog="python3 -m trial")
    options.add_argument("--folder", type=Path, required=True, help="where certificates and other state are kept")
    options.add_argument("--port", type=int, default=0, help="for HTTPS; when not given, that of the last time or a free one")
    options.add_argument("--people", type=int, default=3000, help="how many work there")
    options.add_argument("--rooms", type=int, default=12, help="how many there have been from the beginning")
    options.add_argument("--chats", type=int, default=200, help="how many were written in each of them")
    options.add_argument("--numbered", action="store_true", help="clients catch up by the numbers of changes")
    chosen = vars(options.parse_args())

    signal.signal(signal.SIGTERM, lambda *_: sys.exit(0))
    try:
        with Organisation(**chosen) as organisation:
            print(json.dumps(organisation.addresses), flush=True)
            wait_for_the_end()
    except KeyboardInterrupt:
        pass


main()
