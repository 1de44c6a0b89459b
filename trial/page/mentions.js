// The messages in which colleagues mention one, and how many of them wait to be seen.

import { makeAvatar } from './people.js';
import { ask, onEvent } from './program.js';
import { formatNews } from './texts.js';
import { clearList, fillList, isNews, make, showCount } from './views.js';

const list = document.querySelector('#mention-lines');
const badge = document.querySelector('#unread-mentions');
const seeAll = document.querySelector('#see-all-mentions');

let mentions = [];

export async function loadMentions() {
  try {
    const [page, { unreadCount }] = await Promise.all([ask('mention.list'), ask('mention.count')]);
    showCount(badge, unreadCount);
    seeAll.hidden = !unreadCount;
    if (!isNews(list, page.items) || !await fillList(list, () => page.items.map(makeMention))) return;
    mentions = page.items;
    if (!mentions.length) list.append(make('p', { className: 'hint' }, '나를 언급한 메시지가 없습니다.'));
  } catch {
    // The connection is a new one: "kelConnected" has us ask again.
  }
}

export function clearMentions() {
  showCount(badge, 0);
  clearList(list);
}

function makeMention({ channelCode, chatCode, channelName, senderId, senderName, eventTime, snippet, reviewed }, place) {
  const news = reviewed ? [] : [make('span', { className: 'badge' }, 'N')];
  return make('button', { className: 'line room', data: { channelCode, chatCode, place } },
    makeAvatar({ userId: senderId, userName: senderName }),
    make('span', { className: 'name' }, [senderName, channelName].filter(Boolean).join(' · ')),
    make('span', { className: 'date' }, formatNews(eventTime)),
    make('span', { className: 'role' }, snippet ?? '볼 수 없는 메시지입니다.'),
    ...news);
}

list.addEventListener('click', ({ target }) => {
  const { key, version, reviewed } = mentions[target.closest('.line')?.dataset.place] ?? {};
  if (key && !reviewed) ask('mention.markReviewed', { key, displayedVersion: version }).then(loadMentions);
});
seeAll.addEventListener('click', async () => {
  const [{ eventTime, containerId, sourceId }] = mentions;
  await ask('mention.markAllReviewed', { upTo: { eventTime, containerId, sourceId } });
  loadMentions();
});
document.querySelector('#mentions-tab').addEventListener('click', loadMentions);
onEvent('mentionChanged', loadMentions);
onEvent('kelConnected', loadMentions);
