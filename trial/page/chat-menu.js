// What people do with a message: by its menu, or by a click on what stands in and below it.

import { findChat, removeChat } from './chats.js';
import { openDialog } from './dialog.js';
import { edit } from './editing.js';
import { encloseQuote } from './enclosures.js';
import { makeMenu, makeMenuItem } from './menu.js';
import { isPinned } from './pins.js';
import { ask, askByName, explain } from './program.js';
import { writeContents } from './quotes.js';
import { QUICK_REACTIONS } from './reactions.js';
import { getOpenRoom, goToChat, refreshChat, reloadRoom } from './room.js';
import { getMyId } from './session.js';
import { make, makeButton } from './views.js';

const notice = document.querySelector('#send-error');
const list = document.querySelector('#chats');
const openMenu = makeMenu('chat-menu');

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
  change(undefined, 'sendChat', { contents: writeContents(`📊 ${text}`), additional: { vote } }, () => {});
}

// What is selected of it, else all.
function findWordsToCopy(words) {
  const selection = getSelection();
  const isHere = selection.rangeCount && selection.getRangeAt(0).intersectsNode(words);
  return (isHere && selection.toString()) || words.innerText;
}

function listActions(chat) {
  const { chatCode, userId } = chat.dataset;
  const words = chat.querySelector('.words');
  const isMine = userId === getMyId();
  const lasts = chat.querySelector('.burning') === null;
  const text = lasts && words?.innerText;
  const name = text || chat.querySelector('.file-name')?.innerText || chat.querySelector('.photo')?.title;
  const copied = text && findWordsToCopy(words);
  const hasOpenVote = chat.querySelector('.vote button:enabled') !== null;
  const togglePin = (scope) => () => {
    const action = isPinned(chatCode, scope) ? 'unpinMessage' : 'pinMessage';
    change(chatCode, action, { scope, contents: writeContents(name) }, reloadRoom);
  };
  const remove = () => openDialog('모두에게서 삭제할까요?', {}, () => change(chatCode, 'deleteChat'));
  return [
    lasts && ['answer', '답장', () => encloseQuote({ chatCode, userId, text: name })],
    text && ['copy', '복사', () => navigator.clipboard.writeText(copied)],
    lasts && ['pin', isPinned(chatCode, 'all') ? '고정 해제' : '모두에게 고정', togglePin('all')],
    lasts && ['pin-for-me', isPinned(chatCode, 'me') ? '나에게만 고정 해제' : '나에게만 고정', togglePin('me')],
    text && !hasOpenVote && ['ask-for-vote', '투표에 부치기', () => askForVote(text)],
    isMine && hasOpenVote && ['close-vote', '투표 마감', () => change(chatCode, 'closeVote')],
    isMine && text && !hasOpenVote && ['edit', '고치기', () => edit(chat, (contents) => change(chatCode, 'modChat', { contents }))],
    isMine && ['delete', '모두에게서 삭제', remove],
    ['delete-here', '이 PC에서만 삭제', () => change(chatCode, 'deleteChatLocal', {}, () => removeChat(chatCode))],
  ].filter(Boolean);
}

function openMenuOf(chat, place) {
  const { chatCode } = chat.dataset;
  openMenu(place,
    make('div', { className: 'quick' }, ...QUICK_REACTIONS.map((reaction) => (
      makeButton({}, reaction, () => change(chatCode, 'toggleReaction', { reaction }))))),
    ...listActions(chat).map(([className, text, act]) => makeMenuItem({ className }, text, act)));
}

list.addEventListener('click', ({ target }) => {
  const { chatCode } = target.closest('.chat')?.dataset ?? {};
  const button = target.closest('.open-menu, .quote, .below button');
  if (!button) return;
  const { reaction, option, quotedCode } = button.dataset;
  const { right: x, bottom: y } = button.getBoundingClientRect();
  if (reaction) change(chatCode, 'toggleReaction', { reaction });
  else if (option) change(chatCode, 'toggleVote', { option: Number(option) });
  else if (quotedCode) goToChat(quotedCode);
  else openMenuOf(findChat(chatCode), { x, y });
});
list.addEventListener('contextmenu', ({ target, x, y }) => {
  const chat = target.closest('.chat');
  const hasMenu = chat?.querySelector('.open-menu').offsetParent; // deleted ones have none
  if (hasMenu && !target.isContentEditable) openMenuOf(chat, { x, y });
});
