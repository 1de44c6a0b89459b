// Messages of the open room, found by any part of their text or by the initial consonants of its syllables. They and the
// pinned ones lead to their place in the history.

import { findPerson, mark } from './people.js';
import { ask, explain } from './program.js';
import { readContents } from './quotes.js';
import { getOpenRoom, goToChat } from './room.js';
import { formatNews } from './texts.js';
import { make, makeButton } from './views.js';

const TYPING = 200; // ms between two keys, at most, of somebody who isn't done

const pane = document.querySelector('#room-search');
const input = pane.querySelector('input');
const hits = pane.querySelector('.lines');

let search = {}; // the latest one
let typing = 0;

function toggle(isOpen) {
  clearTimeout(typing);
  pane.hidden = !isOpen;
  input.value = '';
  hits.replaceChildren();
  search = {};
  if (isOpen) input.focus();
}

async function find(beforeChatCode) {
  const current = { channelCode: getOpenRoom(), keyword: input.value, beforeChatCode };
  search = current;
  try {
    const { messages, nextCursor } = await ask('searchChatMessages', current);
    const userIds = new Set(messages.map(({ user }) => user));
    const names = new Map(await Promise.all([...userIds].map(async (userId) => [userId, (await findPerson(userId)).userName])));
    if (search !== current) return; // somebody typed on
    if (!beforeChatCode) hits.replaceChildren();
    hits.querySelector('.more')?.remove();
    hits.append(...messages.map((message) => makeHit(message, names, current.keyword)));
    if (nextCursor) hits.append(makeButton({ className: 'line more' }, '더 보기', () => find(nextCursor)));
    if (!hits.firstChild && current.keyword.trim()) hits.append(make('p', { className: 'hint' }, '맞는 메시지가 없습니다.'));
  } catch (error) {
    if (search === current) hits.replaceChildren(make('p', { className: 'hint' }, explain(error, '찾지 못했습니다.')));
  }
}

function makeHit({ id, text, user, sendDate }, names, keyword) {
  return make('button', { className: 'line room hit', data: { chatCode: id } },
    make('span', { className: 'name' }, names.get(user) || user),
    make('span', { className: 'date' }, formatNews(sendDate)),
    make('span', { className: 'role' }, ...mark(readContents(text).text, keyword)));
}

input.addEventListener('input', () => {
  clearTimeout(typing);
  typing = setTimeout(find, TYPING);
});
input.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') toggle(false);
});
document.querySelector('#search-room').addEventListener('click', () => toggle(pane.hidden));
document.addEventListener('roomchange', () => toggle(false));
for (const list of [hits, document.querySelector('#pins')]) {
  list.addEventListener('click', ({ target }) => {
    const { chatCode } = target.closest('[data-chat-code]')?.dataset ?? {};
    if (chatCode) goToChat(chatCode);
  });
}
