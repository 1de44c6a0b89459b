// The main view: everybody on the left, one person's profile beside them.

import { walkByArrows } from './arrow-keys.js';
import { clearBuddies, loadBuddies } from './buddies.js';
import { askOrganisation, clearOrganisation, showOrganisation } from './organisation.js';
import { fillPersonLine, findPerson } from './people.js';
import { showGreeting, showProfile } from './profile.js';
import { onEvent, onPush, tell } from './program.js';
import { clearSearch, enableSearch } from './search.js';
import { isView } from './views.js';

const people = document.querySelector('#people');
const me = document.querySelector('#me');

export async function openMainView(userId) {
  me.dataset.userId = userId;
  load();
  const person = await findPerson(userId);
  if (me.dataset.userId !== userId) return; // signed out meanwhile
  fillPersonLine(me, person);
  showGreeting(person);
}

export function closeMainView() {
  delete me.dataset.userId;
  me.replaceChildren();
  clearBuddies();
  clearOrganisation();
  clearSearch();
  showGreeting({});
}

async function load() {
  const organisation = isView('main') && await askOrganisation();
  if (!organisation) return;
  enableSearch();
  await loadBuddies(); // they stand above: the chart would jump
  showOrganisation(organisation);
}

window._getOrgListResolve = load; // the program sends the list unasked when much has changed
onEvent('orgReady', load);
onEvent('buddyReady', load);
onPush(['OrgUserEvent', 'OrgDeptEvent', 'OrgUserRemovedEvent', 'OrgDeptRemovedEvent'], load);
onPush(['BuddyAddEvent', 'BuddyDelEvent', 'BuddyModEvent', 'BuddyMoveEvent'], load);

people.addEventListener('click', ({ target }) => {
  const line = target.closest('[data-user-id].line');
  if (!line) return;
  people.querySelector('[aria-current]')?.removeAttribute('aria-current');
  line.setAttribute('aria-current', 'true');
  showProfile(line.dataset.userId);
});
document.querySelector('#sign-out').addEventListener('click', () => tell('logout'));
walkByArrows(people);
