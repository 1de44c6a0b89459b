// Where a click leads: to a person, a room, one of its messages, or a note. The program names these places in the same way,
// as "navigationTarget".

import { closeMessage, openMessage } from './messages.js';
import { showProfile } from './profile.js';
import { closeRoom, goToChat, openRoom } from './room.js';

export async function goTo({ userId, channelCode, chatCode, messageCode }) {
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
