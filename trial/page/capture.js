// A picture of a part of the screen, which goes with the next message.

import { encloseFile } from './enclosures.js';
import { ask, tell } from './program.js';

const notice = document.querySelector('#send-error');

const PROBLEMS = {
  busy: '이미 화면을 캡처하고 있습니다.',
  blocked_policy: '화면 캡처가 허용되지 않은 계정입니다.',
  blocked_desktop: '이 컴퓨터에서 화면 캡처가 허용되지 않았습니다. 다시 허용하려면 관리자에게 문의해 주세요.',
};

async function captureArea() {
  const answer = await ask('captureArea');
  notice.textContent = answer.errorCode ? PROBLEMS[answer.reason] ?? '캡처하지 못했습니다.' : '';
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
