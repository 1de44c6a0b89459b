// The notification box: what the organisation's other systems tell, and how much of it waits to be read. A line that is
// chosen shows all of its text.

import { ask, onceAtATime, onEvent, onPush } from './program.js';
import { formatNews } from './texts.js';
import { clearList, fillList, isNews, make, showCount } from './views.js';

const list = document.querySelector('#notification-lines');
const badge = document.querySelector('#unread-notifications');
const readAll = document.querySelector('#read-all');

let openCode = null;

export const loadNotifications = onceAtATime(async () => {
  show(...await Promise.all([ask('loadMoreNotis'), ask('getNotiCounts')]));
});

export function clearNotifications() {
  loadNotifications.forget();
  openCode = null;
  showCount(badge, 0);
  clearList(list);
}

async function show({ notis }, { counts }) {
  showCount(badge, counts.unread);
  readAll.hidden = !counts.unread;
  if (!isNews(list, notis) || !await fillList(list, () => notis.map(makeNotification))) return;
  if (!notis.length) list.append(make('p', { className: 'hint' }, '받은 알림이 없습니다.'));
}

function makeNotification({ notiCode, systemName, notiTitle, notiContents, sendDate, read }) {
  const news = read ? [] : [make('span', { className: 'badge' }, 'N')];
  const line = make('button', { className: 'line room', ariaExpanded: notiCode === openCode },
    make('span', { className: 'avatar group', ariaHidden: 'true' }, systemName.slice(0, 2)),
    make('span', { className: 'name' }, notiTitle),
    make('span', { className: 'date' }, formatNews(sendDate)),
    make('span', { className: 'role' }, `${systemName} · ${notiContents}`),
    ...news);
  line.addEventListener('click', () => {
    unfold(openCode === notiCode ? null : notiCode);
    if (!read) markRead(notiCode);
  });
  const remove = make('button', { className: 'icon', title: '지우기' });
  remove.innerHTML = '<svg><use href="#cross" /></svg>';
  remove.addEventListener('click', () => change('deleteNoti', { notiCode }));
  return make('div', { className: 'notification', data: { notiCode } }, line, remove);
}

function unfold(notiCode) {
  openCode = notiCode;
  for (const { dataset, firstChild } of list.children) firstChild.ariaExpanded = dataset.notiCode === notiCode;
}

export function openNotification(notiCode) {
  unfold(notiCode);
  markRead(notiCode);
}

const change = (action, details) => ask(action, details).then(loadNotifications);
const markRead = (notiCode) => change('readNoti', { notiCode });

onEvent('notiReady', loadNotifications);
onPush(['NotificationEvent', 'ReadNotiEvent', 'DeleteNotiEvent'], loadNotifications);
readAll.addEventListener('click', () => change('readAllNotis'));
// Who opens the box wants to see what the server has.
document.querySelector('#notifications-tab').addEventListener('click', async () => {
  const box = await ask('syncNoti');
  show(box, box);
});
