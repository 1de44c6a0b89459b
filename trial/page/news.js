// What colleagues and other systems send and isn't read at once is heard, and shows as a card in the corner of the
// screen until it is.

import { disappears } from './burning.js';
import { isPanel } from './panel.js';
import { goTo } from './places.js';
import { isPoke } from './pokes.js';
import { onPush, tell } from './program.js';
import { readContents } from './quotes.js';
import { hasOwnWindow } from './room-windows.js';
import { isMuted } from './rooms.js';
import { getMyId } from './session.js';
import { playSound } from './sound.js';

const AT_ONCE = 300; // ms
const CODES = { chat: 'channelCode', message: 'messageCode', noti: 'notiCode' }; // what a card leads to, by its type

const cards = new Map(); // timers, by the code of what each card leads to

function show(type, news, userId, title, text) {
  const id = news[CODES[type]];
  clearTimeout(cards.get(id));
  cards.set(id, setTimeout(() => {
    tell('showNotification', { type, id, userId, title, text });
    if (!isPoke(text)) playSound(); // that has a voice of its own
  }, AT_ONCE));
}

const clear = (type) => (news) => {
  const id = news[CODES[type]];
  clearTimeout(cards.get(id));
  tell('showNotification', { type, id, state: 'cleared' });
};

async function open({ type, id }) {
  if (type === 'chat' && await hasOwnWindow(id)) {
    tell('focusWindow', { windowType: 'chat', entityKey: id });
  } else {
    tell('focusMainWindow');
    goTo({ [CODES[type]]: id });
  }
}

if (!isPanel()) { // the main window sees to it
  onPush(['SendChatEvent'], (chat) => {
    const { channelCode, sendUserId, sendUserName = sendUserId, contents } = chat;
    if (sendUserId === getMyId() || isMuted(channelCode)) return;
    show('chat', chat, sendUserId, sendUserName, disappears(chat) ? '🔥 사라지는 메시지' : readContents(contents).text);
  });
  onPush(['ReadChatEvent'], (reading) => {
    if (reading.readUserId === getMyId()) clear('chat')(reading);
  });
  onPush(['SendMessageEvent'], (note) => {
    const { sendUserId, sendUserName = sendUserId, title } = note;
    if (sendUserId !== getMyId()) show('message', note, sendUserId, sendUserName, `쪽지 · ${title}`);
  });
  onPush(['ReadMessageEvent', 'DeleteMessageEvent', 'RetrieveMessageEvent'], clear('message'));
  onPush(['NotificationEvent'], (noti) => show('noti', noti, noti.systemCode, noti.systemName, noti.notiTitle));
  onPush(['ReadNotiEvent', 'DeleteNotiEvent'], clear('noti'));
  onPush(['notificationClicked'], open);
}
