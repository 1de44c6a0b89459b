// Shows the screen of another PC. The program around this page hands over the session, and hears when it has ended.

import { RelayLine } from './relay-line.js';

const END = 0x5204;
const PICTURE = 0x5210;
const KEY_FRAME_REQUEST = 0x5212;
const HEADER = 20; // bytes before each picture
const KEY_FRAME = 1;

const canvas = document.querySelector('canvas');
const notice = document.querySelector('#notice');

let lines = {};
let decoder;
let needsKeyFrame = true;

function showState(state, text = '') {
  document.body.dataset.state = state;
  notice.textContent = text;
}

function end(reason) {
  if (document.body.dataset.state === 'ended') return;
  for (const line of Object.values(lines)) line.close();
  showState('ended', reason === 'connectionLost' ? '연결이 끊겼습니다' : '원격제어를 마쳤습니다');
  window.chrome?.webview?.postMessage({ type: 'qzremote:sessionEnded', reason });
}

function askForKeyFrame() {
  needsKeyFrame = true;
  lines.ctrl.send(KEY_FRAME_REQUEST, {});
}

function openDecoder() {
  decoder = new VideoDecoder({ output: draw, error: () => { openDecoder(); askForKeyFrame(); } });
  decoder.configure({ codec: 'avc1.4D4028', optimizeForLatency: true }); // else the last picture stays back
}

function draw(picture) {
  const { displayWidth: width, displayHeight: height } = picture;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  canvas.getContext('2d').drawImage(picture, 0, 0);
  picture.close();
  showState('connected');
}

function decode(body) {
  const isKeyFrame = body[1] === KEY_FRAME;
  if (needsKeyFrame && !isKeyFrame) return;
  needsKeyFrame = false;
  const timestamp = Number(new DataView(body.buffer, body.byteOffset).getBigUint64(8));
  decoder.decode(new EncodedVideoChunk({ type: isKeyFrame ? 'key' : 'delta', timestamp, data: body.subarray(HEADER) }));
}

function open(launch) {
  document.querySelector('#peer').textContent = `${launch.session.peer.userName ?? '손님'} 님의 PC`;
  openDecoder();
  const onDown = () => showState('reconnecting', '다시 연결하는 중입니다');
  lines = {
    ctrl: new RelayLine(launch, 'ctrl', ['input', 'clipboard', 'orderedControllerRelease'], {
      onUp: askForKeyFrame,
      onDown,
      onFrame: (command) => command === END && end('peerEnded'),
      onEnd: end,
    }),
    media: new RelayLine(launch, 'media', [], {
      onUp: askForKeyFrame,
      onDown,
      onFrame: (command, body) => command === PICTURE && decode(body),
      onEnd: end,
    }),
  };
}

document.querySelector('#leave').addEventListener('click', () => {
  lines.ctrl.send(END, { reason: 'viewerEnded' });
  end('localEnded');
});
window.addEventListener('message', ({ data, source }) => {
  if (source === window && data.type === 'qzremote:launch') open(data);
});
window.__qzRemoteLaunchReady = true;
