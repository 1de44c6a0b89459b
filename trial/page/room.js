// The open room: its chats, more of them while one scrolls, and what arrives meanwhile. "roomchange" tells the rest of
// the page when another one is open, or none.

import { clearChats, findChat, getFirstCode, getLastCode, markFirstUnread, showChat, showUnread } from './chats.js';
import { showPins } from './pins.js';
import { ask, onEvent, onPush, tell } from './program.js';
import { isAtEnd, scrollToChat, scrollToEnd, tellOfNews } from './scrolling.js';
import { getMyId } from './session.js';
import { nameRoom } from './texts.js';
import { showPane } from './views.js';

const NEAR = 400; // pixels from an end at which more is fetched

const title = document.querySelector('#room-name');
const memberCount = document.querySelector('#room-members');
const scroller = document.querySelector('#room-chats');
const text = document.querySelector('#chat-text');

let room = null; // { channelCode, offsets, hasMoreBefore, hasMoreAfter, isLoading }

export const getOpenRoom = () => room?.channelCode;

export async function openRoom(channelCode) {
  const opened = { channelCode, offsets: new Map(), hasMoreBefore: false, hasMoreAfter: false, isLoading: true };
  const isOther = channelCode !== getOpenRoom();
  room = opened;
  clearChats();
  if (isOther) document.dispatchEvent(new Event('roomchange'));
  const [channel, entry] = await Promise.all([ask('getChannel', { channelCode }), ask('getChatEntryWindow', { channelCode })]);
  if (room !== opened) return;
  showPane('room');
  describe(channel);
  add(entry);
  const firstUnread = markFirstUnread(entry.anchorChatCode);
  if (firstUnread) scrollToChat(firstUnread);
  else scrollToEnd();
  room.isLoading = false;
  markRead();
  text.focus();
  text.setSelectionRange(text.value.length, text.value.length); // one goes on behind the draft
}

export function closeRoom() {
  room = null;
  clearChats();
  document.dispatchEvent(new Event('roomchange'));
}

// The room goes on in a window of its own.
export function leaveRoom(channelCode) {
  if (channelCode !== getOpenRoom()) return;
  closeRoom();
  showPane('greeting');
}

function describe(channel) {
  title.textContent = nameRoom(channel);
  memberCount.textContent = channel.memberCount > 2 ? channel.memberCount : '';
  showPins(channel.additional);
  room.offsets = new Map(channel.channelMemberList.map(({ userId, offsetDate }) => [userId, offsetDate]));
}

function add({ chats, hasMoreBefore = room.hasMoreBefore, hasMoreAfter = room.hasMoreAfter }) {
  for (const chat of chats) showChat(chat);
  showUnread(room.offsets);
  Object.assign(room, { hasMoreBefore, hasMoreAfter });
}

async function loadMore() {
  const { channelCode, hasMoreBefore, hasMoreAfter, isLoading } = room ?? {};
  if (isLoading) return;
  if (hasMoreBefore && scroller.scrollTop < NEAR) {
    await load('getChatWindowBefore', { channelCode, beforeChatCode: getFirstCode() });
  } else if (hasMoreAfter && scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < NEAR) {
    await load('getChatWindowAfter', { channelCode, afterChatCode: getLastCode() });
  }
}

async function load(action, details) {
  const opened = room;
  opened.isLoading = true;
  const more = await ask(action, details);
  if (room !== opened) return;
  const distanceToEnd = scroller.scrollHeight - scroller.scrollTop;
  add(more);
  if (action === 'getChatWindowBefore') scroller.scrollTop = scroller.scrollHeight - distanceToEnd;
  opened.isLoading = false;
}

// Scrolls to it, wherever in the history it is.
export async function goToChat(chatCode) {
  const opened = room;
  if (!findChat(chatCode)) {
    opened.isLoading = true;
    const around = await ask('getChatAround', { channelCode: opened.channelCode, chatCode });
    if (room !== opened) return;
    opened.isLoading = false;
    if (!around.found) return;
    clearChats();
    add(around);
  }
  scroller.querySelector('.found')?.classList.remove('found');
  const chat = findChat(chatCode);
  scrollToChat(chat);
  chat.classList.add('found');
}

// Something of this chat is different now.
export async function refreshChat({ channelCode, chatCode }) {
  const opened = room;
  if (channelCode !== opened?.channelCode || !findChat(chatCode)) return;
  const { chats } = await ask('getChatAround', { channelCode, chatCode, before: 1, after: 1 });
  if (room === opened && findChat(chatCode)) add({ chats: chats.filter((chat) => chat.chatCode === chatCode) });
}

let reloads = 0; // asked for since the last one began

// One after the other, and one for all that happens meanwhile: hundreds of chats may disappear at once.
export async function reloadRoom() {
  reloads += 1;
  if (reloads > 1) return;
  try {
    do {
      reloads = 1;
      await showAnew();
    } while (reloads > 1);
  } finally {
    reloads = 0;
  }
}

// Synchronised chats raise no event of their own, and may lie between those that are shown.
async function showAnew() {
  const opened = room;
  if (!opened) return;
  if (!getFirstCode()) {
    openRoom(opened.channelCode);
    return;
  }
  const channel = await ask('getChannel', { channelCode: opened.channelCode });
  if (room !== opened) return;
  describe(channel);
  const wasAtEnd = isAtEnd();
  const lastCode = getLastCode();
  let afterChatCode = getFirstCode();
  await refreshChat({ channelCode: opened.channelCode, chatCode: afterChatCode }); // the answers below begin behind it
  let more;
  do {
    more = await ask('getChatWindowAfter', { channelCode: opened.channelCode, afterChatCode, limit: 500 });
    if (room !== opened) return;
    add(more);
    afterChatCode = more.afterCursor?.chatCode;
  } while (more.hasMoreAfter && afterChatCode < lastCode);
  opened.isLoading = false; // the session that was asked for more may be over
  if (wasAtEnd) scrollToEnd();
  else if (getLastCode() > lastCode) tellOfNews();
  markRead();
}

function onNewChat(chat) {
  if (chat.channelCode !== room?.channelCode) return;
  const isMine = chat.sendUserId === getMyId();
  if (room.hasMoreAfter) { // an old one is shown
    const goBack = () => openRoom(chat.channelCode);
    if (isMine) goBack();
    else tellOfNews(goBack);
    return;
  }
  const wasAtEnd = isAtEnd();
  room.offsets.set(chat.sendUserId, chat.sendDate); // who writes has read
  add({ chats: [chat] });
  if (wasAtEnd || isMine) scrollToEnd();
  else tellOfNews();
  markRead();
}

function onRead({ channelCode, readUserId, readDate }) {
  if (channelCode !== room?.channelCode || !readDate) return;
  room.offsets.set(readUserId, Math.max(readDate, room.offsets.get(readUserId) ?? 0));
  showUnread(room.offsets);
}

function onPurged({ cutoff }) {
  if (scroller.querySelector('.chat')?.dataset.sendDate < cutoff.chat) openRoom(room.channelCode);
}

function markRead() {
  if (room && document.hasFocus() && !room.hasMoreAfter) tell('readChat', { channelCode: room.channelCode });
}

scroller.addEventListener('scroll', loadMore);
window.addEventListener('focus', markRead);
onEvent('channelReady', reloadRoom);
onEvent('chatReady', reloadRoom);
onPush(['SendChatEvent'], onNewChat);
onPush(['ReadChatEvent'], onRead);
onPush(['ReactionChatEvent', 'VoteEvent', 'CloseVoteEvent'], refreshChat);
onPush(['localRetentionPurged'], onPurged);
onPush(['DeleteChatEvent', 'ModChatEvent', 'ChatBurnDeadlineEvent', 'PinEvent', 'UnpinEvent', 'AddChannelMemberEvent',
  'RemoveChannelMemberEvent', 'SetChannelEvent'], reloadRoom);
