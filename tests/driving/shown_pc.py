"""What the tests of this PC have in common, shown to somebody who controls it."""

import widgets
from processes import wait_until
from remote_fixture import RemoteControlTest
from remote_viewer import RemoteViewer


class ShownPcTest(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2)

    def join(self):
        return self.look(self.learn_number())

    def look(self, secret):
        viewer = RemoteViewer(self.organisation, secret)
        self.addCleanup(viewer.close)
        wait_until(lambda: viewer.scope, "both are there")
        return viewer

    def show(self):
        """The program, and who sees this PC now."""
        remote = self.start_remote("qzremote://guest", desktop=self.desktop)
        viewer = self.join()
        self.let_in(viewer)
        return remote, viewer

    def let_in(self, viewer):
        widgets.press(self.desktop, "연결 허용")
        wait_until(lambda: viewer.pictures, "the picture is there")
