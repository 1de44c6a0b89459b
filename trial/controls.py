"""How tests steer the servers from outside, over HTTPS.

    POST /trial/faults {"kel": "silent"}    the faults from now on, by server; {} ends them all
    GET /trial/heard                        what the servers were asked since the last time, as a list of texts

A module reads its fault with `organisation.faults.get("kel")`, notes what it hears with `organisation.heard.append`,
and may serve more paths below /trial/.
"""

import json
from collections import deque

from trial.web import Answer


def join(organisation):
    organisation.faults = {}
    organisation.heard = deque(maxlen=1000)

    def set_faults(request):
        organisation.faults = json.loads(request.body)
        return Answer(204)

    def take_heard(_):
        heard, organisation.heard = organisation.heard, deque(maxlen=1000)
        return Answer(body=json.dumps(list(heard)).encode())

    organisation.web.serve("/trial/faults", set_faults)
    organisation.web.serve("/trial/heard", take_heard)
