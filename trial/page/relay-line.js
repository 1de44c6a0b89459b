// One channel of a remote-control session, over the relay. It comes back by itself when its line breaks.

const HELLO = 0x5201;
const HEADER = 8;
const PAUSE = 500; // ms before it tries again
const PATIENCE = 300_000; // ms for which the relay keeps a place
const OVER = 2;
const LASTING = [2, 3, 6]; // errors that no further try mends

const readNumber = (bytes, from, to) => bytes.subarray(from, to).reduce((number, byte) => number * 256 + byte, 0);
const readJson = (body) => JSON.parse(new TextDecoder().decode(body));

export class RelayLine {
  #socket;
  #resume;
  #frames = 0;
  #downSince = performance.now();

  // `launch` is what the backend said of the session. Events: `onUp()`, `onDown()`, `onFrame(command, body)`, and
  // `onEnd(reason)` when it comes back no more.
  constructor(launch, channel, features, events) {
    Object.assign(this, events);
    this.#open(launch, { channel, features, mediaTypes: [1], minV: 1, maxV: 1, v: 1 });
  }

  send(command, message) {
    if (this.#socket.readyState !== WebSocket.OPEN) return;
    const body = new TextEncoder().encode(JSON.stringify(message));
    this.#frames += 1;
    const numbers = [command >> 8, command, body.length >> 16, body.length >> 8, body.length, this.#frames >> 16, this.#frames >> 8, this.#frames];
    this.#socket.send(new Uint8Array([...numbers, ...body]));
  }

  close() {
    this.#socket.onclose = null;
    this.#socket.close();
  }

  #open(launch, hello) {
    const socket = new WebSocket(launch.relay.ws.url);
    this.#socket = socket;
    socket.binaryType = 'arraybuffer';
    socket.onopen = () => {
      this.send(HELLO, { ...hello, ...(this.#resume ? { resume: this.#resume } : { token: launch.sessionToken }) });
      this.#resume = null; // serves once
    };
    socket.onmessage = ({ data }) => {
      const frame = new Uint8Array(data);
      const command = readNumber(frame, 0, 2);
      if (command === HELLO) this.#takeAnswer(readJson(frame.subarray(HEADER)));
      else this.onFrame?.(command, frame.subarray(HEADER));
    };
    socket.onclose = () => {
      this.#downSince ??= performance.now();
      this.onDown?.();
      if (performance.now() - this.#downSince > PATIENCE) this.onEnd('connectionLost');
      else setTimeout(() => this.#socket === socket && this.#open(launch, hello), PAUSE);
    };
  }

  // The first of each connection says whether it stands; later ones bring only the next token.
  #takeAnswer({ errorCode, resume }) {
    if (resume) this.#resume = { resumeToken: resume.resumeToken };
    if (errorCode === 0) {
      this.#downSince = null;
      this.onUp?.();
    } else if (LASTING.includes(errorCode)) {
      this.close();
      this.onEnd(errorCode === OVER ? 'peerEnded' : 'connectionLost');
    }
  }
}
