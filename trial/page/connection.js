// The line that tells when the server is out of reach, and when it is back.

import { onEvent } from './program.js';

const line = document.querySelector('#connection');
const texts = {
  up: '',
  down: '연결이 끊어졌습니다. 다시 연결하는 중…',
  back: '다시 연결되었습니다',
};

export function showConnection(state) {
  line.dataset.state = state;
  line.textContent = texts[state];
}

onEvent('kelDisconnected', () => showConnection('down'));
onEvent('kelConnected', () => {
  if (line.dataset.state !== 'down') return;
  showConnection('back');
  setTimeout(() => {
    if (line.dataset.state === 'back') showConnection('up');
  }, 3000);
});
