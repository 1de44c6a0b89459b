// One channel of a remote-control session, over the relay. It comes back by itself when its line breaks.

const HELLO = 0x5201;
const HEADER = 8;
const PAUSE = 500; // ms before it tries again
const PATIENCE = 300_000; // ms for which the relay keeps a place
const TOKEN_LIFE = 600_000; // ms for which the session's own token opens lines
const OVER = 2;
const LASTING = [2, 3, 6]; // errors that no further try mends

export const readJson = (body) => JSON.parse(new TextDecoder().decode(body));

export class RelayLine {
  #socket;
  #resume; // the last token for coming back, each of which serves once
  #isOffered; // it may have served
  #tokenEnd = performance.now() + TOKEN_LIFE;
  #retry;
  #frames = 0;
  #downSince = performance.now();

  // `launch` is what the backend said of the session. Events: `onUp()`, `onDown()`, `onFrame(command, body)`, and
  // `onEnd(reason)` when it comes back no more.
  constructor(launch, channel, features, events) {
    Object.assign(this, events);
    this.#open(launch, { channel, features, mediaTypes: [1], minV: 1, maxV: 1, v: 1 });
  }

  // False while there is no line.
  send(command, message) {
    if (this.#socket.readyState !== WebSocket.OPEN) return false;
    const body = new TextEncoder().encode(JSON.stringify(message));
    this.#frames += 1;
    const frame = new Uint8Array(HEADER + body.length);
    const view = new DataView(frame.buffer);
    view.setUint32(4, this.#frames); // its first byte belongs to the length, which is written over it
    view.setUint32(1, body.length);
    view.setUint16(0, command);
    frame.set(body, HEADER);
    this.#socket.send(frame);
    return true;
  }

  close() {
    clearTimeout(this.#retry);
    this.#socket.onclose = null;
    this.#socket.close();
  }

  #open(launch, hello) {
    const socket = new WebSocket(launch.relay.ws.url);
    this.#socket = socket;
    socket.binaryType = 'arraybuffer';
    socket.onopen = () => {
      const canResume = this.#resume && (!this.#isOffered || performance.now() > this.#tokenEnd);
      this.send(HELLO, { ...hello, ...(canResume ? { resume: this.#resume } : { token: launch.sessionToken }) });
      this.#isOffered = true;
    };
    socket.onmessage = ({ data }) => {
      const command = new DataView(data).getUint16(0);
      const body = new Uint8Array(data, HEADER);
      if (command === HELLO) this.#takeAnswer(readJson(body));
      else this.onFrame?.(command, body);
    };
    socket.onclose = () => {
      this.#downSince ??= performance.now();
      this.onDown?.();
      if (performance.now() - this.#downSince > PATIENCE) this.onEnd('connectionLost');
      else this.#retry = setTimeout(() => this.#open(launch, hello), PAUSE);
    };
  }

  // The first of each connection says whether it stands; later ones bring only the next token.
  #takeAnswer({ errorCode, resume }) {
    if (resume) {
      this.#resume = { resumeToken: resume.resumeToken };
      this.#isOffered = false;
    }
    if (errorCode === 0) {
      this.#downSince = null;
      this.onUp?.();
    } else if (LASTING.includes(errorCode)) {
      this.close();
      this.onEnd(errorCode === OVER ? 'peerEnded' : 'connectionLost');
    }
  }
}
