// A picture of a part of the screen, which goes with the next message.

import { encloseFile } from './enclosures.js';
import { ask, explain, tell } from './program.js';

const notice = document.querySelector('#send-error');

async function captureArea() {
  const answer = await ask('captureArea');
  notice.textContent = answer.errorCode ? explain(answer, '캡처하지 못했습니다.') : '';
  if (answer.capture) take(answer.capture);
}

// The file's place on the disk is the program's secret, but this page may load it.
function take({ captureId, previewUrl }) {
  const request = new XMLHttpRequest();
  request.open('GET', previewUrl);
  request.responseType = 'blob';
  request.onload = () => encloseFile('화면 캡처.png', request.response);
  request.onloadend = () => tell('releaseCaptureTemp', { captureId });
  request.send();
}

document.querySelector('#capture-area').addEventListener('click', captureArea);
