"""How much memory a program takes, with all its processes."""

from pathlib import Path


def processes_of(process_id):
    """The process with all its descendants."""
    children = {}
    for stat in Path("/proc").glob("[0-9]*/stat"):
        try:
            parent = stat.read_text().rpartition(")")[2].split()[1]
        except OSError:
            continue  # it has just ended
        children.setdefault(int(parent), []).append(int(stat.parent.name))
    found = [process_id]
    for each in found:
        found += children.get(each, [])
    return found


def memory_of(process_id):
    """In MB, with each process's share of what it has in common with others."""
    def share(each):
        lines = Path(f"/proc/{each}/smaps_rollup").read_text().splitlines()
        return next(int(line.split()[1]) for line in lines if line.startswith("Pss:"))
    return sum(map(share, processes_of(process_id))) / 1024
