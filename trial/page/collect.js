// What a room has collected: its photos, files, links and votes, and more of them while one scrolls.

import { makeFileCard } from './files.js';
import { makePhoto } from './photos.js';
import { ask, explain } from './program.js';
import { formatNews } from './texts.js';
import { make } from './views.js';

const NEAR = 400; // pixels from the end at which more is fetched

const tabs = document.querySelector('#kinds');
const list = document.querySelector('#items');

let channelCode = '';
let shown = {}; // { kind, page, count, total }, and whether a page is on its way

// Photos and files look as in the chats that have brought them.
const toChat = (item) => ({ channelCode, chatCode: item.chatCode, additional: { ...item, fileUrl: item.url } });

const MAKERS = {
  photo: (item) => makePhoto(toChat(item), item.localPath ?? item.localThumbPath),
  file: (item) => makeFileCard(toChat(item)),
  link: ({ url, text, sendDate }) => (
    make('a', { className: 'entry', href: url, target: '_blank' }, ...describe(url, text, sendDate))),
  vote: ({ title, closed, voterCount, myVoted, sendDate }) => {
    const state = [closed ? '마감' : '진행 중', `${voterCount}명 참여`, ...myVoted ? ['나도 참여함'] : []];
    return make('div', { className: 'entry' }, ...describe(title, state.join(' · '), sendDate));
  },
};

const describe = (title, details, date) => (
  [make('strong', {}, title), make('time', {}, formatNews(date)), make('span', {}, details)]);

function show(kind) {
  shown = { kind, page: 0, count: 0, total: Infinity };
  for (const tab of tabs.children) tab.setAttribute('aria-selected', tab.dataset.kind === kind);
  list.dataset.kind = kind;
  list.replaceChildren();
  loadMore();
}

async function loadMore() {
  const { kind, count, total, isLoading } = shown;
  const isNearEnd = list.scrollHeight - list.scrollTop - list.clientHeight < NEAR;
  if (isLoading || count >= total || !isNearEnd) return;
  const opened = shown;
  opened.isLoading = true;
  opened.page += 1;
  const answer = await ask('chat.collection', { channelCode, kind, page: opened.page });
  if (shown !== opened) return; // somebody has chosen another kind
  if (answer.errorCode) { // the user has left the room, say
    list.append(make('p', { className: 'hint' }, explain(answer, '모아보기를 불러오지 못했습니다.')));
    return;
  }
  list.append(...answer.items.map(MAKERS[kind]));
  if (!answer.total) list.append(make('p', { className: 'hint' }, '아직 아무것도 없습니다.'));
  Object.assign(opened, { count: count + answer.items.length, total: answer.items.length && answer.total, isLoading: false });
  loadMore();
}

// The program calls this when the page is there.
window.initPage = (room) => {
  ({ channelCode } = room);
  document.querySelector('#caption span').textContent = room.displayName;
  show('photo');
};

tabs.addEventListener('click', ({ target }) => target.dataset.kind && show(target.dataset.kind));
list.addEventListener('scroll', loadMore);
