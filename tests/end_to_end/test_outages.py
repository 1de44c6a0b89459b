from fixture import EndToEndTest
from outages import Outages


class OutagesTheOrdinaryWay(Outages, EndToEndTest):
    pass
