// What changes the favourites: colleagues in groups of one's own, and rooms.

import { ask, explain } from './program.js';
import { make, makeButton } from './views.js';

const notice = document.querySelector('#favourites-error');
const dialog = document.querySelector('#group-dialog');
const nameField = dialog.querySelector('input');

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

export function nameGroup({ buddyId, buddyName = '' } = {}) {
  dialog.returnValue = '';
  dialog.querySelector('h1').textContent = buddyId ? '그룹 이름 바꾸기' : '새 그룹';
  nameField.value = buddyName;
  dialog.showModal();
  nameField.select();
  dialog.addEventListener('close', () => {
    if (!dialog.returnValue) return;
    const group = { buddyId: buddyId ?? `g${crypto.randomUUID()}`, buddyName: nameField.value };
    changeFavourites(buddyId ? 'renameBuddyGroup' : 'addBuddyGroup', group);
  }, { once: true });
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
