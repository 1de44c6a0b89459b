"""The bare program with a web page in its window, beside which the messenger is measured (BarePage.cpp)."""

from pathlib import Path

BUILD = Path("build/release")

# What `BuildBrowserArguments` gives to the messenger's web engine.
SWITCHES = ("--disable-background-networking --no-first-run --disable-component-update --disable-default-apps "
            "--disable-extensions --disable-sync --noerrdialogs --disable-features=PaintHolding")


def bare_page(address, folder, width=430):
    """The command that shows it; the folder is for what the web engine keeps."""
    return [BUILD / "bin/bare_page", address, folder, width]


def bare_environment(environment):
    """That of the messenger, for the bare program. Running as root, both have to do without the browser's sandbox; the
    messenger sees to that by itself."""
    return environment | {"QTWEBENGINE_CHROMIUM_FLAGS": f"{SWITCHES} --no-sandbox"}
