"""Somebody who sees another PC in the viewer's page, as live video when the organisation has that."""

import json
import os
import subprocess
import tempfile

from installation import Installation

VIEWER_PAGE = "/static/qz/remote-viewer.html"
IS_SHOWN = "document.body.dataset.state == 'connected'"


class LiveViewer:
    """There until `close()`, with an installation of his own below this folder. Without a desktop nobody sees his window."""

    def __init__(self, folder, organisation, secret, desktop=None):
        installation = Installation(tempfile.mkdtemp(dir=folder), os.environ["MORVANE_BUILD"], organisation)
        self._program = installation.start_remote(
            f"qzremote://view?nonce={secret}", desktop=desktop and desktop.environment, stderr=subprocess.DEVNULL)
        self.page = self._program.page(VIEWER_PAGE)

    def close(self):
        self.page.close()
        self._program.stop()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def leave(self):
        """By the page's button. The program then ends, maybe before it could answer us."""
        self.page.run("setTimeout(() => document.querySelector('#leave').click())")

    def vanish(self):
        """Like a phone whose battery is empty."""
        self._program.kill()

    def get_picture_size(self):
        """None before there is one, or the page that shows it."""
        width, height = self.page.run("(({ width, height }) => [width, height])(document.querySelector('canvas') ?? {})")
        return (width, height) if width else None

    def colours_at(self, *points):
        """What the picture shows there, each as red, green and blue."""
        return [tuple(colour) for colour in self.page.run(f"""(() => {{
            const pen = document.querySelector('canvas').getContext('2d');
            return {[list(point) for point in points]}.map(([x, y]) => [...pen.getImageData(x, y, 1, 1).data].slice(0, 3));
        }})()""")]

    def type(self, text):
        self.page.run(f"""(() => {{
            const field = document.querySelector('#text');
            field.value = {json.dumps(text)};
            field.dispatchEvent(new InputEvent('input'));
        }})()""")

    def click(self, x, y):
        """At this point of the picture, around which there may be free space on two sides."""
        self.page.click_at(self.page.run(f"""(() => {{
            const {{ width, height, clientWidth, clientHeight }} = document.querySelector('canvas');
            const scale = Math.min(clientWidth / width, clientHeight / height);
            return [clientWidth / 2 + ({x} - width / 2) * scale, clientHeight / 2 + ({y} - height / 2) * scale];
        }})()"""))
