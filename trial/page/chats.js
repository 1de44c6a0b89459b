// The chats of the open room, by their codes, whose order as text is that of the chats.

import { disappears, makeBurning } from './burning.js';
import { isFile, makeFileCard } from './files.js';
import { makeAvatar } from './people.js';
import { isPhoto, makePhoto } from './photos.js';
import { addPreview } from './previews.js';
import { showContents } from './quotes.js';
import { makeReactions, makeRemoteInvitation, makeVote } from './reactions.js';
import { getMyId } from './session.js';
import { formatDay, formatTime } from './texts.js';
import { isNews, make } from './views.js';

const SYSTEM = 32; // bit of "chatType"
const DELETED = -1; // "state"

const list = document.querySelector('#chats');

export const getFirstCode = () => list.firstElementChild?.dataset.chatCode;
export const getLastCode = () => list.lastElementChild?.dataset.chatCode;

export const clearChats = () => list.replaceChildren();

// A chat that is there already is shown as it is now.
export function showChat(chat) {
  const known = findChat(chat.chatCode);
  if (known && !isNews(known, chat)) return;
  const element = makeChat(chat);
  isNews(element, chat);
  if (known) known.replaceWith(element);
  else list.insertBefore(element, findPlace(chat.chatCode));
  joinTo(element.previousElementSibling, element);
  joinTo(element, element.nextElementSibling);
}

export function removeChat(chatCode) {
  const chat = findChat(chatCode);
  if (!chat) return; // another room is open by now
  const { previousElementSibling: before, nextElementSibling: after } = chat;
  chat.remove();
  joinTo(before, after);
}

// How many of the members haven't read each chat yet; `offsets` are their read dates by user id.
export function showUnread(offsets) {
  for (const chat of list.children) {
    const { userId, sendDate } = chat.dataset;
    const count = [...offsets].filter(([reader, offset]) => reader !== userId && offset < Number(sendDate)).length;
    chat.querySelector('.unread').textContent = count || '';
  }
}

export function markFirstUnread(chatCode) {
  const chat = chatCode && findPlace(chatCode);
  chat?.classList.add('first-unread');
  return chat;
}

// Null when it isn't shown.
export function findChat(chatCode) {
  const place = findPlace(chatCode);
  return place?.dataset.chatCode === chatCode ? place : null;
}

// The chat with this code, else the one before which it belongs, or null.
function findPlace(chatCode) {
  let [begin, end] = [0, list.children.length];
  while (begin < end) {
    const middle = (begin + end) >> 1;
    if (list.children[middle].dataset.chatCode < chatCode) begin = middle + 1;
    else end = middle;
  }
  return list.children[begin] ?? null;
}

function makeChat(chat) {
  const { chatCode, sendUserId, sendUserName, sendDate, chatType } = chat;
  const kind = chatType & SYSTEM ? 'system' : sendUserId === getMyId() ? 'mine' : 'theirs';
  return make('li', { className: `chat ${kind}`, data: { chatCode, sendDate, userId: sendUserId, day: formatDay(sendDate) } },
    makeAvatar({ userId: sendUserId, userName: sendUserName }),
    make('span', { className: 'sender' }, sendUserName ?? sendUserId),
    makeContent(chat),
    make('div', { className: 'facts' }, make('span', { className: 'unread' }), make('time', {}, formatTime(sendDate)),
      make('button', { className: 'open-menu', title: '메시지 메뉴' }, '⋯')),
    makeReactionsTo(chat));
}

function makeReactionsTo({ additional, sendUserId, state }) {
  const { vote, remoteControl, reactions = {} } = (state !== DELETED && additional) || {};
  return make('div', { className: 'below' }, ...(vote ? [makeVote(vote)] : []),
    ...(remoteControl && sendUserId !== getMyId() ? [makeRemoteInvitation(remoteControl)] : []), makeReactions(reactions));
}

function makeContent(chat) {
  if (disappears(chat)) return makeBurning(chat);
  if (isPhoto(chat)) return makePhoto(chat);
  return isFile(chat) ? makeFileCard(chat) : makeText(chat);
}

function makeText({ contents, state }) {
  const text = make('p', { className: state === DELETED ? 'text deleted' : 'text' }, ...showContents(contents));
  addPreview(text);
  return text;
}

// Chats of the same person within a few minutes stand together, and each day has a heading.
function joinTo(before, chat) {
  if (!chat) return;
  const isNewDay = before?.dataset.day !== chat.dataset.day;
  const isFar = isNewDay || before.dataset.userId !== chat.dataset.userId || chat.dataset.sendDate - before.dataset.sendDate > 180_000;
  chat.classList.toggle('new-day', isNewDay);
  chat.classList.toggle('joined', !isFar);
}
