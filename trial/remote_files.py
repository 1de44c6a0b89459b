"""One end of the file transfer in a remote-control session: it takes whatever it is offered, and offers what it is told to.
Like older versions it counts from 1, and doesn't say whether it has saved what came."""

import json

from trial import file_container

OFFER, ANSWER, CHUNK, PROGRESS, END, CANCEL = range(0x5230, 0x5236)
CHUNK_SIZE, PROGRESS_STEP, WINDOW = 1 << 16, 1 << 18, 1 << 20


class FileTransfer:
    def __init__(self, send, on_received=lambda files: None):
        """`await send(command, frame_id, body)` leads to the other end."""
        self._send, self._on_received = send, on_received
        self.takes = True  # else it declines
        self.received = {}  # all files and folders that have come whole, by name
        self.ended = []  # how each transfer ended: "sent", "received", or the reason
        self._offers = 0
        self._outgoing = self._incoming = None

    def lose(self):
        """Nothing that was under way goes on: the line has gone."""
        self.ended += ["lost" for transfer in (self._outgoing, self._incoming) if transfer]
        self._outgoing = self._incoming = None

    async def offer(self, files, mode="explicit", damage=lambda container: container, **lies):
        """`damage` changes what follows upon the offer, and `lies` stand in it in place of the truth."""
        self._offers += 1
        container = file_container.pack(files)
        names = list(dict.fromkeys(name.split("/")[0] for name in files))
        self._outgoing = {"id": self._offers, "container": damage(container), "sent": 0, "chunks": 0,
                          "digest": file_container.digest(container)}
        await self._send(OFFER, 0, {
            "transferId": self._offers, "mode": mode, "entryCount": len(files),
            "fileCount": sum(content is not None for content in files.values()), "totalBytes": len(container),
            "topLevelCount": len(names), "topLevel": names[:16], "manifestSha256": file_container.digest_names(files),
            "senderName": ""} | lies)

    async def take_frame(self, command, body):
        if command == CHUNK:
            await self._take_chunk(int.from_bytes(body[:4], "big"), body[8:])
            return
        message = json.loads(body)
        if command == OFFER:
            await self._answer(message)
        elif command == CANCEL or self._is_declined(command, message):
            self._end(message["transferId"], message["reason"])
        elif command in (ANSWER, PROGRESS):
            await self._send_more(message["transferId"], message.get("received", 0))
        elif command == END:
            await self._finish(message)

    @staticmethod
    def _is_declined(command, message):
        return command == ANSWER and not message["accept"]

    def _end(self, transfer_id, how):
        for name in ("_outgoing", "_incoming"):
            transfer = getattr(self, name)
            if transfer and transfer["id"] == transfer_id:
                setattr(self, name, None)
                self.ended.append(how)

    async def _answer(self, offer):
        if self.takes:
            self._incoming = {"id": offer["transferId"], "container": bytearray(), "reported": 0, "offer": offer}
        await self._send(ANSWER, 0, {"transferId": offer["transferId"], "accept": self.takes} |
                         ({} if self.takes else {"reason": "declined"}))

    async def _take_chunk(self, transfer_id, content):
        incoming = self._incoming
        if not incoming or incoming["id"] != transfer_id:
            return
        incoming["container"] += content
        received = len(incoming["container"])
        if received - incoming["reported"] >= PROGRESS_STEP:
            incoming["reported"] = received
            await self._send(PROGRESS, 0, {"transferId": transfer_id, "received": received})

    async def _send_more(self, transfer_id, received):
        outgoing = self._outgoing
        if not outgoing or outgoing["id"] != transfer_id:
            return
        container = outgoing["container"]
        while outgoing["sent"] < min(len(container), received + WINDOW):
            content = container[outgoing["sent"]:outgoing["sent"] + CHUNK_SIZE]
            head = transfer_id.to_bytes(4, "big") + outgoing["chunks"].to_bytes(4, "big")
            outgoing["sent"] += len(content)
            outgoing["chunks"] += 1
            await self._send(CHUNK, outgoing["chunks"], head + content)
        if outgoing["sent"] == len(container) and self._outgoing:
            self._outgoing = None
            self.ended.append("sent")
            await self._send(END, 0, {"transferId": transfer_id, "status": "complete", "sha256": outgoing["digest"]})

    async def _finish(self, message):
        incoming = self._incoming
        if not incoming or incoming["id"] != message["transferId"]:
            return
        self._incoming = None
        container, offer = bytes(incoming["container"]), incoming["offer"]
        if message["status"] != "complete":
            self.ended.append(message["reason"])
            return
        files = file_container.unpack(container)
        told = len(container), file_container.digest_names(files), file_container.digest(container)
        if told != (offer["totalBytes"], offer["manifestSha256"], message["sha256"]):
            raise ValueError("What came isn't what was offered")
        self.received |= files
        self.ended.append("received")
        self._on_received(files)
