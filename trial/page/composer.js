// Where chats are written. One that can't be sent stays, with a word why.

import { getBurnChoice } from './burning.js';
import { fit, prepareField } from './field.js';
import { getMentions } from './mentioning.js';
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
  text.focus();
  notice.textContent = '';
  fit(text);
  const burning = getBurnChoice();
  const additional = { ...burning.additional, ...getMentions(contents) };
  try {
    await ask('sendChat', { channelCode, contents, ...burning, additional });
  } catch (error) {
    notice.textContent = explain(error, '보내지 못했습니다.');
    if (!text.value) text.value = contents;
    fit(text);
  }
}

prepareField(text, send);
form.addEventListener('submit', send);
