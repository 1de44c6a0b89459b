// The main view: rooms and colleagues on the left; beside them the room or the person that was chosen.

import { walkByArrows } from './arrow-keys.js';
import { clearBuddies, loadBuddies } from './buddies.js';
import './conferences.js';
import { forgetDrafts } from './drafts.js';
import './drag.js';
import { forgetFiles } from './files.js';
import { clearMentions, loadMentions } from './mentions.js';
import { clearMessages, loadMessages } from './messages.js';
import { choosePerson, chooseRoomMembers, isChoosing } from './new-room.js';
import { clearNotifications, loadNotifications } from './notification-box.js';
import { askOrganisation, clearOrganisation, showOrganisation } from './organisation.js';
import './palette.js';
import { arrangePanel, isPanel, showInMainWindow } from './panel.js';
import { fillPersonLine, findPerson } from './people.js';
import { goTo } from './places.js';
import { showGreeting } from './profile.js';
import { onEvent, onPush, tell } from './program.js';
import { clearProjects } from './projects.js';
import './remote-control.js';
import { applyRetention } from './retention.js';
import { closeRoom, getOpenRoom, leaveRoom } from './room.js';
import './room-menu.js';
import { clearRooms, loadRooms, refreshRooms } from './rooms.js';
import { clearSearch, enableSearch, showList } from './lists.js';
import { getMyId } from './session.js';
import { applyPreferences } from './settings.js';
import { forgetUploads } from './uploads.js';
import { isView, showPane } from './views.js';

const lists = document.querySelector('#lists');
const me = document.querySelector('#me');

export async function openMainView() {
  forgetFiles();
  if (isPanel()) {
    arrangePanel();
  } else {
    showList('rooms');
    applyRetention();
    applyPreferences();
  }
  loadPeople();
  loadRooms();
  loadMessages();
  loadNotifications();
  loadMentions();
  const userId = getMyId();
  tell('setTrayMenuState', { v: 1, userId, items: { memoWindows: true, memoList: true } });
  const person = await findPerson(userId);
  if (getMyId() !== userId) return; // signed out meanwhile
  me.dataset.userId = userId;
  fillPersonLine(me, person);
  showGreeting(person);
}

export function closeMainView() {
  me.replaceChildren();
  closeRoom();
  forgetDrafts();
  forgetUploads();
  clearRooms();
  clearMessages();
  clearNotifications();
  clearMentions();
  clearProjects();
  clearBuddies();
  clearOrganisation();
  clearSearch();
  showGreeting({});
}

async function loadPeople() {
  const organisation = isView('main') && await askOrganisation();
  if (!organisation) return;
  enableSearch();
  await loadBuddies(); // they stand above: the chart would jump
  showOrganisation(organisation);
}

function choose(line) {
  const { userId } = line.dataset;
  if (userId && isChoosing()) {
    choosePerson(userId);
    return;
  }
  if (isPanel()) {
    showInMainWindow(userId);
    return;
  }
  lists.querySelector('[data-user-id][aria-current]')?.removeAttribute('aria-current');
  if (userId) line.setAttribute('aria-current', 'true');
  goTo(line.dataset);
}

window._getOrgListResolve = loadPeople; // the program sends the list unasked when much has changed
onEvent('orgReady', loadPeople);
onEvent('buddyReady', loadPeople);
onPush(['OrgUserEvent', 'OrgDeptEvent', 'OrgUserRemovedEvent', 'OrgDeptRemovedEvent'], loadPeople);
onPush(['BuddyAddEvent', 'BuddyDelEvent', 'BuddyModEvent', 'BuddyMoveEvent'], loadPeople);

onEvent('channelReady', refreshRooms);
onEvent('chatReady', refreshRooms);
onPush(['SendChatEvent', 'ReadChatEvent', 'DeleteChatEvent', 'DeleteChatLocalEvent', 'ModChatEvent', 'MakeChannelEvent', 'AddChannelMemberEvent',
  'RemoveChannelMemberEvent', 'RemoveChannelEvent', 'DestroyChannelEvent', 'ModChannelEvent', 'SetChannelEvent',
  'MuteChannelEvent'], refreshRooms);

onPush(['localRetentionPurged'], () => {
  refreshRooms();
  loadMessages();
  loadNotifications();
});

lists.addEventListener('click', ({ target }) => {
  const line = target.closest('[data-user-id].line, [data-channel-code].line, [data-message-code].line');
  if (line) choose(line);
});
document.querySelector('#start-room').addEventListener('click', () => chooseRoomMembers());
document.querySelector('#back').addEventListener('click', () => {
  closeRoom();
  showPane('greeting');
});
document.querySelector('#pop-out').addEventListener('click', () => {
  const channelCode = getOpenRoom();
  tell('openWindow', { type: 'chat', channelCode, width: 480, height: 640 });
  leaveRoom(channelCode);
});
document.querySelector('#open-notes').addEventListener('click', () => {
  tell('openWindow', { type: 'memoList', entityKey: 'memoList', displayName: '메모 목록' });
});
document.querySelector('#sign-out').addEventListener('click', () => tell('logout'));
walkByArrows(lists);
