// Where chats are written. One that can't be sent comes back, with a word why.

import { getBurnChoice } from './burning.js';
import { giveBackDraft, takeDraft } from './drafts.js';
import { sendEnclosedFiles } from './enclosures.js';
import { prepareField } from './field.js';
import { getMentions } from './mentioning.js';
import { ask, explain, isOffline, onEvent } from './program.js';
import { readQuote, writeContents } from './quotes.js';
import { getOpenRoom } from './room.js';
import { getMyId } from './session.js';

const OFFLINE = '연결되면 다시 보내 주세요';

const form = document.querySelector('#composer');
const text = document.querySelector('#chat-text');
const notice = document.querySelector('#send-error');

async function send(event) {
  event?.preventDefault();
  text.focus();
  const channelCode = getOpenRoom();
  const writer = getMyId();
  sendEnclosedFiles(channelCode);
  if (!text.value.trim()) return;
  notice.textContent = '';
  const draft = takeDraft();
  const written = draft.text.trim();
  const [answered] = draft.enclosed; // the files have gone already
  const contents = writeContents(written, answered && readQuote(answered.firstChild));
  const burning = getBurnChoice();
  const additional = { ...burning.additional, ...getMentions(channelCode, written) };
  try {
    await ask('sendChat', { channelCode, contents, ...burning, additional });
  } catch (error) {
    if (getMyId() !== writer) return; // who has signed out, and left this to nobody
    giveBackDraft(channelCode, draft);
    const problem = isOffline(error) ? OFFLINE : explain(error, '보내지 못했습니다.');
    notice.textContent = channelCode === getOpenRoom() ? problem : '다른 대화에 쓴 메시지를 보내지 못했습니다.';
  }
}

prepareField(text, send);
form.addEventListener('submit', send);
document.addEventListener('roomchange', () => { notice.textContent = ''; });
onEvent('kelConnected', () => {
  if (notice.textContent === OFFLINE) notice.textContent = '';
});
// Whoever comes to this window writes, unless something else has the keyboard, or is selected.
window.addEventListener('focus', () => {
  if (document.activeElement === document.body && getSelection().isCollapsed) text.focus();
});
