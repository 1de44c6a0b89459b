"""A stand-in organisation to try the messenger with: the servers that it signs in to, and a small web front end.

It speaks the protocols from the outside and shares no code with the messenger, so that a mistake there shows here.

    python3 -m trial --folder build/trial [--port 8443] [--people 3000] [--rooms 12] [--chats 200] [--numbered]

prints one line of JSON with the addresses as soon as everything listens, then runs until it is interrupted, or until
its standard input ends when that is a pipe. Tests in Python use `Organisation` directly.

How a module joins: it has a function `join(organisation)`, which adds its paths to `organisation.web` or opens a
listener of its own and notes where in `organisation.addresses`; and it stands in `MODULES` of `organisation.py`. All
modules share the people, their tokens and the clock (`people.py`), and what tests ask of them (`controls.py`).
"""
