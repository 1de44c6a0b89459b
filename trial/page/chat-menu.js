// What people do with a message: by its menu, or by a click on the vote and the reactions below it.

import { findChat, removeChat } from './chats.js';
import { isPinned } from './pins.js';
import { ask, askByName, explain } from './program.js';
import { QUICK_REACTIONS } from './reactions.js';
import { getOpenRoom, refreshChat, reloadRoom } from './room.js';
import { getMyId } from './session.js';
import { make, makeButton } from './views.js';

const notice = document.querySelector('#send-error');
const menu = make('dialog', { id: 'chat-menu' });
document.body.append(menu);

// `then` gets the answer. Whatever the program or the server refuses is told where one writes.
async function change(chatCode, action, details = {}, then = refreshChat) {
  const chat = { channelCode: getOpenRoom(), chatCode };
  notice.textContent = '';
  try {
    await (action === 'deleteChatLocal' ? askByName : ask)(action, { ...chat, ...details });
    then(chat);
  } catch (error) {
    notice.textContent = explain(error, '바꾸지 못했습니다.');
  }
}

function askForVote(text) {
  const vote = { title: text, options: ['찬성', '반대'], multiSelect: false, closed: false, votes: {} };
  ask('sendChat', { channelCode: getOpenRoom(), contents: `📊 ${text}`, additional: { vote } });
}

// In its place. Enter sends it, whatever else ends the writing leaves the message as it was.
function edit(chat) {
  const text = chat.querySelector('.text');
  const before = text.innerText;
  text.contentEditable = 'plaintext-only';
  text.focus();
  text.onblur = () => {
    text.contentEditable = false;
    text.innerText = before;
  };
  text.onkeydown = (event) => {
    if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    event.preventDefault();
    const contents = text.innerText.trim();
    if (event.key === 'Enter' && contents) change(chat.dataset.chatCode, 'modChat', { contents });
    text.blur();
  };
}

function listActions(chat) {
  const { chatCode, userId } = chat.dataset;
  const text = chat.querySelector('.text')?.innerText ?? '';
  const isMine = userId === getMyId();
  const lasts = chat.querySelector('.burning') === null;
  const hasOpenVote = chat.querySelector('.vote button:enabled') !== null;
  const togglePin = (scope) => (
    () => change(chatCode, isPinned(chatCode, scope) ? 'unpinMessage' : 'pinMessage', { scope, contents: text }, reloadRoom)
  );
  return [
    lasts && ['pin', isPinned(chatCode, 'all') ? '고정 해제' : '모두에게 고정', togglePin('all')],
    lasts && ['pin-for-me', isPinned(chatCode, 'me') ? '나에게만 고정 해제' : '나에게만 고정', togglePin('me')],
    lasts && text && !hasOpenVote && ['ask-for-vote', '투표에 부치기', () => askForVote(text)],
    isMine && hasOpenVote && ['close-vote', '투표 마감', () => change(chatCode, 'closeVote')],
    // Once the menu is gone, which takes the focus with it.
    isMine && lasts && text && !hasOpenVote &&
      ['edit', '고치기', () => menu.addEventListener('close', () => edit(chat), { once: true })],
    isMine && ['delete', '모두에게서 삭제', () => change(chatCode, 'deleteChat')],
    ['delete-here', '이 PC에서만 삭제', () => change(chatCode, 'deleteChatLocal', {}, () => removeChat(chatCode))],
  ].filter(Boolean);
}

function openMenu(chat, { right, bottom }) {
  const { chatCode } = chat.dataset;
  menu.replaceChildren(
    make('div', { className: 'quick' }, ...QUICK_REACTIONS.map((reaction) => (
      makeButton({}, reaction, () => change(chatCode, 'toggleReaction', { reaction }))))),
    ...listActions(chat).map(([className, text, act]) => makeButton({ className }, text, act)));
  menu.showModal();
  menu.style.left = `${Math.min(right, innerWidth - menu.offsetWidth - 8)}px`;
  menu.style.top = `${Math.min(bottom, innerHeight - menu.offsetHeight - 8)}px`;
}

menu.addEventListener('click', () => menu.close()); // also a click beside it
document.querySelector('#chats').addEventListener('click', ({ target }) => {
  const chat = target.closest('.chat');
  const button = target.closest('.open-menu, .below button');
  if (!button) return;
  const { reaction, option } = button.dataset;
  if (reaction) change(chat.dataset.chatCode, 'toggleReaction', { reaction });
  else if (option) change(chat.dataset.chatCode, 'toggleVote', { option: Number(option) });
  else openMenu(findChat(chat.dataset.chatCode), button.getBoundingClientRect());
});
