// A picture of a part of the screen. It stands above what is being written, until somebody throws it away or opens
// another room, or sends it.

import { ask, explain, tell } from './program.js';
import { sendFile } from './uploads.js';

const figure = document.querySelector('#capture');
const picture = figure.querySelector('img');
const notice = document.querySelector('#send-error');

let captureId = null;

function show(capture) {
  captureId = capture.captureId;
  picture.src = capture.previewUrl;
  figure.hidden = false;
}

function drop() {
  if (captureId) tell('releaseCaptureTemp', { captureId });
  captureId = null;
  figure.hidden = true;
  picture.removeAttribute('src');
}

async function captureArea() {
  const answer = await ask('captureArea');
  notice.textContent = answer.errorCode ? explain(answer, '캡처하지 못했습니다.') : '';
  if (!answer.capture) return;
  drop();
  show(answer.capture);
}

// The file's place on the disk is the program's secret, but this page may load it.
function send() {
  const request = new XMLHttpRequest();
  request.open('GET', picture.src);
  request.responseType = 'blob';
  request.onload = () => {
    const blob = request.response;
    sendFile({ name: '화면 캡처.png', size: blob.size, blob });
    drop();
  };
  request.send();
}

document.querySelector('#capture-area').addEventListener('click', captureArea);
document.querySelector('#drop-capture').addEventListener('click', drop);
document.querySelector('#send-capture').addEventListener('click', send);
document.addEventListener('roomchange', drop);
