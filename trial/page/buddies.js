// The colleagues whom one keeps in one's own list, by group.

import { findPerson, makePersonLine } from './people.js';
import { ask } from './program.js';
import { make } from './views.js';

const list = document.querySelector('#buddies');

export async function loadBuddies() {
  const { buddies } = await ask('syncBuddy');
  const groups = buddies.filter(({ buddyType }) => buddyType === 'G');
  list.replaceChildren(...await Promise.all(groups.map(async ({ buddyId, buddyName }) => {
    const members = buddies.filter(({ buddyParent, buddyType }) => buddyParent === buddyId && buddyType === 'U');
    const wasClosed = list.querySelector(`[data-group-id="${CSS.escape(buddyId)}"]:not([open])`);
    return make('details', { open: !wasClosed, data: { groupId: buddyId } },
      make('summary', { className: 'line' }, buddyName),
      make('div', { className: 'contents' }, ...await Promise.all(members.map(makeBuddyLine))));
  })));
}

export const clearBuddies = () => list.replaceChildren();

const makeBuddyLine = async ({ buddyId, buddyName }) => makePersonLine(await findPerson(buddyId, buddyName));
