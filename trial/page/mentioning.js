// "@" and the beginning of a name while one writes: who of the room is meant.

import { makePersonLine } from './people.js';
import { ask } from './program.js';
import { getOpenRoom } from './room.js';
import { make } from './views.js';

const text = document.querySelector('#chat-text');
const candidates = make('div', { id: 'mention-candidates', className: 'lines' });
document.querySelector('#composer').prepend(candidates);

const chosen = {}; // by room, user ids by name

// What a chat says of the people whom its text still names.
export function getMentions(channelCode, contents) {
  const userIds = Object.entries(chosen[channelCode] ?? {}).filter(([name]) => contents.includes(`@${name}`)).map(([, userId]) => userId);
  if (!userIds.length) return {};
  const mentions = userIds.map((userId) => ({ type: 'user', userId, tokenId: crypto.randomUUID() }));
  return { mention: { schemaVersion: 1, all: false, mentions } };
}

const getBegun = () => text.value.slice(0, text.selectionStart).match(/@([^\s@]*)$/)?.[1];

async function propose() {
  const query = getBegun();
  if (query === undefined) {
    candidates.replaceChildren();
    return;
  }
  const answer = await ask('mention.candidates', { contextRef: getOpenRoom(), query, limit: 5 });
  if (query !== getBegun()) return; // somebody typed on
  candidates.replaceChildren(...answer.candidates.map(({ userId, name, deptName, positionName }) => (
    makePersonLine({ userId, userName: name, deptName, posName: positionName }, { keyword: query }))));
}

function choose({ dataset: { userId }, children: [, name] }) {
  (chosen[getOpenRoom()] ??= {})[name.textContent] = userId;
  text.setRangeText(`@${name.textContent} `, text.selectionStart - getBegun().length - 1, text.selectionStart, 'end');
  candidates.replaceChildren();
  text.focus();
}

text.addEventListener('input', propose);
candidates.addEventListener('click', (event) => {
  event.preventDefault(); // a button of the form would send
  choose(event.target.closest('.line'));
});
// Before the composer takes them.
text.parentElement.addEventListener('keydown', (event) => {
  if (!candidates.firstChild || event.isComposing || !['Enter', 'Tab', 'Escape'].includes(event.key)) return;
  event.preventDefault();
  event.stopPropagation();
  if (event.key === 'Escape') candidates.replaceChildren();
  else choose(candidates.firstChild);
}, { capture: true });
