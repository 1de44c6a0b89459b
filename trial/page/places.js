// Where a click leads: to a person, a room, one of its messages, a note, or a notification. The program names these places
// in the same way, as "navigationTarget".

import { showList } from './lists.js';
import { closeMessage, openMessage } from './messages.js';
import { openNotification } from './notification-box.js';
import { showProfile } from './profile.js';
import { closeRoom, goToChat, openRoom } from './room.js';

export async function goTo({ userId, channelCode, chatCode, messageCode, notiCode }) {
  if (notiCode) {
    showList('notifications');
    openNotification(notiCode);
    return;
  }
  closeMessage();
  if (channelCode) {
    await openRoom(channelCode);
    if (chatCode) await goToChat(chatCode);
    return;
  }
  closeRoom();
  if (messageCode) openMessage(messageCode);
  else showProfile(userId);
}
