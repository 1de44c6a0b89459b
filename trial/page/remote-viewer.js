// Shows the screen of another PC. The program around this page hands over the session, and hears when it has ended.

import { readJson, RelayLine } from './relay-line.js';
import { takeScope } from './remote-displays.js';
import { letGo, takeClipboard, takeControl } from './remote-hands.js';
import { answerOffer, closeVideo } from './remote-video.js';

const END = 0x5204;
const PICTURE = 0x5210;
const KEY_FRAME_REQUEST = 0x5212;
const SHARE_SCOPE = 0x5213;
const OFFER = 0x5215;
const CLIPBOARD = 0x5221;
const HEADER = 20; // bytes before each picture
const KEY_FRAME = 1;
const FEATURES = ['input', 'shareScope', 'clipboard', 'orderedControllerRelease'];

const canvas = document.querySelector('canvas');
const notice = document.querySelector('#notice');

let lines = {};
let decoder;
let needsKeyFrame = true;
let newest; // picture that waits to be drawn
let onFirstPicture; // before it nobody over there takes anything
let scopeGeneration; // of what a peer shows; input that is meant for something else is of no use to it

const sendCommand = (command, message) => lines.ctrl.send(command, { ...message, scopeGeneration });

function showState(state, text = '') {
  document.body.dataset.state = state;
  notice.textContent = text;
}

function end(reason) {
  if (document.body.dataset.state === 'ended') return;
  for (const line of Object.values(lines)) line.close();
  closeVideo();
  showState('ended', reason === 'connectionLost' ? '연결이 끊겼습니다' : '원격제어를 마쳤습니다');
  window.chrome?.webview?.postMessage({ type: 'qzremote:sessionEnded', reason });
}

function askForKeyFrame() {
  needsKeyFrame = true;
  lines.ctrl.send(KEY_FRAME_REQUEST, {});
}

function openDecoder() {
  decoder = new VideoDecoder({ output: keep, error: () => { openDecoder(); askForKeyFrame(); } });
  decoder.configure({ codec: 'avc1.4D4028', optimizeForLatency: true }); // else the last picture stays back
}

// Of several that come at once only the last is worth the time that it takes.
function keep(picture) {
  if (!newest) requestAnimationFrame(draw);
  newest?.close();
  newest = picture;
}

function draw() {
  const { displayWidth: width, displayHeight: height } = newest;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  canvas.getContext('2d').drawImage(newest, 0, 0);
  newest.close();
  newest = null;
  showState('connected');
  onFirstPicture?.();
  onFirstPicture = null;
}

function decode(body) {
  const isKeyFrame = body[1] === KEY_FRAME;
  if (needsKeyFrame && !isKeyFrame) return;
  needsKeyFrame = false;
  const timestamp = Number(new DataView(body.buffer, body.byteOffset).getBigUint64(8));
  decoder.decode(new EncodedVideoChunk({ type: isKeyFrame ? 'key' : 'delta', timestamp, data: body.subarray(HEADER) }));
}

function takeMessage(command, body) {
  if (command === END) end('peerEnded');
  if (command === SHARE_SCOPE) takeScope(readJson(body), sendCommand);
  if (command === CLIPBOARD) takeClipboard(readJson(body));
  if (command === OFFER) takeOffer(readJson(body));
}

function takeOffer(offer) {
  ({ scopeGeneration } = offer);
  answerOffer(offer, sendCommand, keep);
}

// Live video, when the organisation has it: through its server, or straight from the other PC.
function listVideoFeatures({ webrtc }) {
  if (!webrtc) return [];
  return webrtc.peer ? ['webrtcVideo', 'peerRelayV1', 'shareScopeWebrtcV1'] : ['webrtcVideo'];
}

function open(launch) {
  document.querySelector('#peer').textContent = `${launch.session.peer.userName ? `${launch.session.peer.userName} 님` : '손님'}의 PC`;
  openDecoder();
  const onDown = () => showState('reconnecting', '다시 연결하는 중입니다');
  lines = {
    ctrl: new RelayLine(launch, 'ctrl', [...FEATURES, ...listVideoFeatures(launch.relay)], {
      onUp: () => {
        letGo();
        askForKeyFrame();
      },
      onDown,
      onFrame: takeMessage,
      onEnd: end,
    }),
    media: new RelayLine(launch, 'media', [], {
      onUp: askForKeyFrame,
      onDown,
      onFrame: (command, body) => command === PICTURE && decode(body),
      onEnd: end,
    }),
  };
  if (launch.session.canControl) onFirstPicture = () => takeControl(sendCommand);
}

document.querySelector('#leave').addEventListener('click', () => {
  lines.ctrl.send(END, { reason: 'viewerEnded' });
  end('localEnded');
});
window.addEventListener('message', ({ data, source }) => {
  if (source === window && data.type === 'qzremote:launch') open(data);
});
window.__qzRemoteLaunchReady = true;
