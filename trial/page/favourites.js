// What changes the favourites: colleagues in groups of one's own, and rooms.

import { makeNameInput, openDialog } from './dialog.js';
import { ask, explain } from './program.js';
import { make, makeButton } from './views.js';

const notice = document.querySelector('#lists-error');

let groups = []; // { buddyId, buddyName, userIds }
let chooser; // on the profile that is shown

// "favouriteschange" tells the lists when it is done.
export async function changeFavourites(action, details) {
  try {
    await ask(action, details);
    notice.textContent = '';
  } catch (error) {
    notice.textContent = explain(error, '즐겨찾기를 바꾸지 못했습니다.');
  }
  document.dispatchEvent(new Event('favouriteschange'));
}

export function nameGroup({ buddyId, buddyName } = {}) {
  const title = buddyId ? '그룹 이름 바꾸기' : '새 그룹';
  openDialog(title, { buddyName: makeNameInput('그룹 이름', buddyName) }, (typed) => (
    changeFavourites(buddyId ? 'renameBuddyGroup' : 'addBuddyGroup', { buddyId: buddyId ?? `g${crypto.randomUUID()}`, ...typed })));
}

// Each group as a button: a click puts the person in, or takes the person out.
export function makeGroupChooser({ userId, userName }) {
  chooser = make('div', { className: 'groups', data: { userId, userName } });
  showGroups(groups);
  return chooser;
}

export function showGroups(newGroups) {
  groups = newGroups;
  if (!chooser) return;
  const { userId, userName } = chooser.dataset;
  const buttons = groups.map(({ buddyId, buddyName, userIds }) => {
    const isIn = userIds.includes(userId);
    return makeButton({ ariaPressed: isIn, data: { groupId: buddyId } }, buddyName, () => {
      changeFavourites(isIn ? 'removeBuddy' : 'addBuddy', { userId, buddyParent: buddyId, buddyName: userName });
    });
  });
  chooser.replaceChildren(...buttons, makeButton({ className: 'new-group' }, '새 그룹', () => nameGroup()));
}
