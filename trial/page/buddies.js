// The colleagues whom one keeps in one's own list, by group.

import { findPerson, makePersonLine } from './people.js';
import { ask } from './program.js';
import { clearList, isNews, make } from './views.js';

// The server's names, and the program's numbers for them.
const isGroup = ({ buddyType }) => buddyType === 'G' || buddyType === 1;
const isPerson = ({ buddyType }) => buddyType === 'U' || buddyType === 0;

const list = document.querySelector('#buddies');

export async function loadBuddies() {
  const { buddies } = await ask('syncBuddy');
  if (!isNews(list, buddies)) return;
  list.replaceChildren(...await Promise.all(buddies.filter(isGroup).map(async ({ buddyId, buddyName }) => {
    const members = buddies.filter((buddy) => isPerson(buddy) && buddy.buddyParent === buddyId);
    const wasClosed = list.querySelector(`[data-group-id="${CSS.escape(buddyId)}"]:not([open])`);
    return make('details', { open: !wasClosed, data: { groupId: buddyId } },
      make('summary', { className: 'line' }, buddyName),
      make('div', { className: 'contents' }, ...await Promise.all(members.map(makeBuddyLine))));
  })));
}

export const clearBuddies = () => clearList(list);

const makeBuddyLine = async ({ buddyId, buddyName }) => makePersonLine(await findPerson(buddyId, buddyName));
