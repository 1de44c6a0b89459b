// What fits the words that one types beside colleagues: rooms, messages, notes and files, as far as this machine has them.

import { ask } from './program.js';
import { formatNews } from './texts.js';
import { make, makeButton } from './views.js';

const GROUPS = { rooms: '대화', chat: '메시지', note: '쪽지', file: '파일' };
const FEW = 3;
const MANY = 20;

const results = document.querySelector('#found-else');

let queryGeneration = 0; // of the latest search: the program gives up the others

export async function findElse(query) {
  queryGeneration += 1;
  const current = queryGeneration;
  if (!query) {
    results.replaceChildren();
    return;
  }
  try {
    const { groups } = await search(query, Object.keys(GROUPS), { limit: FEW });
    if (current === queryGeneration) results.replaceChildren(...groups.map((group) => makeGroup(query, group)));
  } catch {
    // Somebody types on, or has signed out.
  }
}

const search = (query, types, details) => (
  ask('search.query', { requestId: types.join(), query, types, queryGeneration, ...details }));

function makeGroup(query, group) {
  const section = make('section', { ariaLabel: GROUPS[group.type], data: { found: group.type } });
  appendHits(section, query, group);
  return section;
}

function appendHits(section, query, { type, items, nextCursor }) {
  section.append(...items.map(makeHit));
  if (!nextCursor) return;
  const more = makeButton({ className: 'line more' }, '더 보기', async () => {
    more.disabled = true; // a second click would bring the same hits again
    try {
      const { groups: [group] } = await search(query, [type], { limit: MANY, cursor: nextCursor });
      more.remove();
      appendHits(section, query, group);
    } finally {
      more.disabled = false;
    }
  });
  section.append(more);
}

function makeHit({ sourceType, title, snippet, highlight, senderName, timestamp, navigationTarget }) {
  const isRoom = sourceType === 'rooms';
  const marked = mark(isRoom ? title : snippet, highlight);
  return make('button', { className: 'line room hit', data: navigationTarget },
    make('span', { className: 'name' }, ...(isRoom ? marked : [sourceType === 'file' ? senderName : title])),
    make('span', { className: 'date' }, formatNews(timestamp)),
    make('span', { className: 'role' }, ...(isRoom ? [] : marked)));
}

function mark(text, ranges) {
  const ends = [0, ...ranges.map(([, end]) => end)];
  return [
    ...ranges.flatMap(([begin, end], i) => [text.slice(ends[i], begin), make('mark', {}, text.slice(begin, end))]),
    text.slice(ends.at(-1)),
  ];
}
