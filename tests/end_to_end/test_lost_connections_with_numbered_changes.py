from fixture import EndToEndTest
from lost_connections import LostConnections


class LostConnectionsWithNumberedChanges(LostConnections, EndToEndTest):
    organisation_options = LostConnections.organisation_options | {"numbered": True}
