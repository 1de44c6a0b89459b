// The colleagues whom one keeps in one's own list, by group.

import { changeFavourites, nameGroup, showGroups } from './favourites.js';
import { makePersonLine } from './people.js';
import { ask } from './program.js';
import { clearList, fillList, isNews, make, makeButton } from './views.js';

// The server's names, and the program's numbers for them.
const isGroup = ({ buddyType }) => buddyType === 'G' || buddyType === 1;
const isPerson = ({ buddyType }) => buddyType === 'U' || buddyType === 0;

const list = document.querySelector('#buddies');

export async function loadBuddies() {
  const { buddies } = await ask('syncBuddy');
  const people = buddies.filter(isPerson);
  const { users } = await ask('getUserBatch', { userIds: people.map(({ buddyId }) => buddyId) });
  if (!isNews(list, [buddies, users])) return;
  const groups = buddies.filter(isGroup).map((group) => {
    const members = people.filter(({ buddyParent }) => buddyParent === group.buddyId);
    return { ...group, userIds: members.map(({ buddyId }) => buddyId) };
  });
  const names = new Map(people.map(({ buddyId, buddyName }) => [buddyId, buddyName]));
  const makeLine = (userId) => makePersonLine(users[userId] ?? { userId, userName: names.get(userId) });
  if (await fillList(list, () => groups.map((group) => makeGroup(group, group.userIds.map(makeLine))))) showGroups(groups);
}

export function clearBuddies() {
  clearList(list);
  showGroups([]);
}

function makeGroup(group, members) {
  const { buddyId, buddyName } = group;
  const wasClosed = list.querySelector(`[data-group-id="${CSS.escape(buddyId)}"]:not([open])`);
  return make('details', { open: !wasClosed, data: { groupId: buddyId } },
    make('summary', { className: 'line' }, buddyName,
      makeButton({ className: 'rename', title: '이름 바꾸기' }, '✎', () => nameGroup(group)),
      makeButton({ className: 'delete', title: '그룹 지우기' }, '✕', () => changeFavourites('deleteBuddyGroup', { buddyId }))),
    make('div', { className: 'contents' }, ...members));
}

document.addEventListener('favouriteschange', loadBuddies);
