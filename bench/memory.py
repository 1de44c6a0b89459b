"""How much memory a program takes, with all its processes."""

from pathlib import Path

from processes import processes_of


def memory_of(process_id, kind="Pss"):
    """In MB, with each process's share of what it has in common with others. "Pss_Anon" leaves out what lies in files,
    whose shares change with every program that starts or ends."""
    def share(each):
        lines = Path(f"/proc/{each}/smaps_rollup").read_text().splitlines()
        return next(int(line.split()[1]) for line in lines if line.startswith(f"{kind}:"))
    return sum(map(share, processes_of(process_id))) / 1024
