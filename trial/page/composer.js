// Where chats are written. One that can't be sent stays, with a word why.

import { getBurnChoice } from './burning.js';
import { ask, explain } from './program.js';
import { getOpenRoom } from './room.js';

const form = document.querySelector('#composer');
const text = document.querySelector('#chat-text');
const notice = document.querySelector('#send-error');

async function send(event) {
  event?.preventDefault();
  const contents = text.value.trim();
  const channelCode = getOpenRoom();
  if (!contents) return;
  text.value = '';
  notice.textContent = '';
  fit();
  try {
    await ask('sendChat', { channelCode, contents, ...getBurnChoice() });
  } catch (error) {
    notice.textContent = explain(error, '보내지 못했습니다.');
    if (!text.value) text.value = contents;
    fit();
  }
}

// As high as what is written, up to a limit.
function fit() {
  text.style.height = 'auto';
  text.style.height = `${text.scrollHeight}px`;
}

text.addEventListener('input', fit);
text.addEventListener('keydown', (event) => {
  if (event.key === 'Enter' && !event.shiftKey && !event.isComposing) send(event);
});
form.addEventListener('submit', send);
