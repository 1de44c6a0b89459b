// A colleague's chat that isn't read at once shows as a card in the corner of the screen, until it is.

import { disappears } from './burning.js';
import { isPanel } from './panel.js';
import { onPush, tell } from './program.js';
import { openRoom } from './room.js';
import { getMyId } from './session.js';

const AT_ONCE = 300; // ms

const cards = new Map(); // timers by room

onPush(['SendChatEvent'], (chat) => {
  const { channelCode, sendUserId, sendUserName, contents } = chat;
  if (isPanel() || sendUserId === getMyId()) return; // the main window sees to it
  const text = disappears(chat) ? '🔥 사라지는 메시지' : contents;
  const card = { type: 'chat', id: channelCode, userId: sendUserId, title: sendUserName ?? sendUserId, text };
  clearTimeout(cards.get(channelCode));
  cards.set(channelCode, setTimeout(tell, AT_ONCE, 'showNotification', card));
});

onPush(['ReadChatEvent'], ({ channelCode, readUserId }) => {
  if (readUserId !== getMyId()) return;
  clearTimeout(cards.get(channelCode));
  tell('showNotification', { type: 'chat', id: channelCode, state: 'cleared' });
});

onPush(['notificationClicked'], ({id}) => {
    if (isPanel()) return;
    tell('focusMainWindow');
    openRoom(id);
});
