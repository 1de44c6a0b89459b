"""Reports of clients that have crashed: `organisation.crashes` has them, oldest first."""


def join(organisation):
    organisation.crashes = []

    def keep_report(_, report):
        organisation.crashes.append(report)
        return {}

    organisation.rest.serve("/api/diag/report", keep_report)
