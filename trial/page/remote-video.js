// The other PC's picture as live video. It comes straight from there: the relay passes on only the offer and our answer.

const ANSWER = 0x5215;
const COLOURS = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false }; // as live video has them
const DECODERS = { 'video/H264': 'avc1.42E034', 'video/VP9': 'vp09.00.50.08', 'video/VP8': 'vp8' };

let connection;

// A page may not name this machine's address, and the other program takes a single one, of this form.
function nameAddress(sdp) {
  const [, port] = sdp.match(/a=candidate:\S+ 1 udp \d+ \S+ (\d+) typ host/i);
  return `${sdp.replace(/a=(candidate|ice-options).*\r\n/g, '')}a=candidate:1 1 UDP 2130706431 127.0.0.1 ${port} typ host\r
a=end-of-candidates\r\n`;
}

// Decoded here, since a <video> would show it late.
function decode(receiver, onPicture) {
  const { readable, writable } = receiver.createEncodedStreams();
  let decoder;
  readable.pipeThrough(new TransformStream({
    transform(unit, controller) {
      if (unit.type === 'key' && decoder?.state !== 'configured') {
        decoder = new VideoDecoder({ output: onPicture, error: () => {} });
        const codec = DECODERS[receiver.getParameters().codecs[0].mimeType];
        decoder.configure({ codec, colorSpace: COLOURS, optimizeForLatency: true });
      }
      if (decoder?.state === 'configured') decoder.decode(new EncodedVideoChunk(unit));
      controller.enqueue(unit); // else the engine asks for a new beginning all the time
    },
  })).pipeTo(writable).catch(() => {}); // until the connection is closed
}

async function findAddress(opened) {
  while (opened.iceGatheringState !== 'complete') {
    await new Promise((resolve) => opened.addEventListener('icegatheringstatechange', resolve, { once: true }));
  }
}

export const closeVideo = () => connection?.close();

// Offers with a generation come from a peer, others are meant for a server: we play its part, too.
export async function answerOffer({ sdp, scopeGeneration }, send, onPicture) {
  closeVideo();
  const opened = new RTCPeerConnection({ encodedInsertableStreams: true });
  connection = opened;
  // A busy PC decodes some only when there is a newer connection.
  const show = (picture) => (connection === opened ? onPicture(picture) : picture.close());
  opened.ontrack = ({ receiver }) => decode(receiver, show);
  await opened.setRemoteDescription({ type: 'offer', sdp });
  await opened.setLocalDescription();
  await findAddress(opened);
  if (connection !== opened) return; // there is a newer offer
  const peer = scopeGeneration && { mode: 'peer', id: crypto.randomUUID(), scopeGeneration };
  send(ANSWER, { op: 'answer', sdp: nameAddress(opened.localDescription.sdp), ...peer });
}
