// The notes box; notes are messages in every name. The list, how many of them wait to be read, and the one that is open
// beside it.

import { toText } from './html.js';
import { linkify } from './links.js';
import { flatten, findPerson, makeAvatar } from './people.js';
import { ask, explain, onEvent, onPush } from './program.js';
import { getMyId } from './session.js';
import { formatDay, formatNews, formatTime } from './texts.js';
import { clearList, fillList, isNews, make, makeButton, showCount, showPane } from './views.js';

// Bits of a note's state, and of what one has to do with it.
const READ = 4;
const RECALLED = 16;
const RECEIVED = 2;

const list = document.querySelector('#message-lines');
const badge = document.querySelector('#unread-messages');
const pane = document.querySelector('#message');

let openCode = null;
let refresh = 0;

const isReceived = ({ messageType }) => Boolean(messageType & RECEIVED);
const isRecalled = ({ state }) => Boolean(state & RECALLED);
const isUnread = (note) => isReceived(note) && !(note.state & (READ | RECALLED));
const getReceivers = ({ receivers }) => JSON.parse(receivers || '[]').flatMap((group) => group.list);
const getOther = (note) => (isReceived(note) ? note.sendUserId : getReceivers(note)[0]?.key ?? '');

export const writeMessage = (...userIds) => ask('openMessageSendWindow', { userIds });

export async function loadMessages() {
  const { messages, counts } = await ask('syncMessage');
  showCount(badge, counts.inboxUnread);
  if (!isNews(list, messages)) return;
  const userIds = new Set(messages.map(getOther));
  const people = new Map(await Promise.all([...userIds].map(async (userId) => [userId, await findPerson(userId)])));
  const isShown = await fillList(list, () => messages.map((note) => makeNoteLine(note, people.get(getOther(note)))));
  if (isShown && openCode && !pane.hidden) openMessage(openCode);
}

// Once for all that happens at the same time: whoever reads all notes hears of each.
function refreshMessages() {
  refresh ||= setTimeout(() => {
    refresh = 0;
    loadMessages();
  }, 200);
}

export function clearMessages() {
  clearTimeout(refresh);
  refresh = 0;
  openCode = null;
  showCount(badge, 0);
  clearList(list);
}

function makeNoteLine(note, other) {
  const news = isUnread(note) ? [make('span', { className: 'badge' }, 'N')] : [];
  const direction = isReceived(note) ? '' : '→ ';
  return make('button', { className: 'line room', data: { messageCode: note.messageCode } },
    makeAvatar(flatten(other)),
    make('span', { className: 'name' }, direction + (other.userName || other.userId)),
    make('span', { className: 'date' }, formatNews(note.sendDate)),
    make('span', { className: 'role' }, isRecalled(note) ? '회수된 쪽지' : note.title),
    ...news);
}

export async function openMessage(messageCode) {
  openCode = messageCode;
  let contents;
  try {
    const note = await ask('getMessageDetail', { messageCode });
    contents = await describe(note);
    if (isUnread(note)) ask('readMessage', { messageCode, sendUserId: note.sendUserId }).then(loadMessages);
  } catch (error) {
    contents = [make('p', { className: 'hint' }, explain(error, '쪽지를 열지 못했습니다.'))];
  }
  if (openCode !== messageCode) return; // another one was chosen meanwhile
  pane.replaceChildren(...contents);
  showPane('message');
  for (const line of list.children) line.toggleAttribute('aria-current', line.dataset.messageCode === messageCode);
}

export function closeMessage() {
  openCode = null;
  list.querySelector('[aria-current]')?.removeAttribute('aria-current');
}

async function describe(note) {
  const sender = await findPerson(note.sendUserId);
  return [
    make('h1', {}, note.title),
    make('p', { className: 'intro' }, `${sender.userName} · ${formatDay(note.sendDate)} ${formatTime(note.sendDate)}`),
    make('ul', {}, ...await Promise.all(getReceivers(note).map((receiver) => describeReceiver(receiver, note)))),
    make('div', { className: 'text' }, ...linkify(isRecalled(note) ? '회수된 쪽지입니다.' : toText(note.contents))),
    make('footer', {}, ...makeButtons(note)),
  ];
}

// The server may not know any more when one has read it oneself.
async function describeReceiver({ key, readDate }, note) {
  const { userName } = await findPerson(key);
  const isRead = readDate || (key === getMyId() && isReceived(note) && !isUnread(note));
  const reading = isRead ? `${formatNews(readDate)} 읽음`.trim() : '안 읽음';
  return make('li', { className: isRead ? 'read' : '' }, `${userName || key} ${reading}`);
}

function makeButtons(note) {
  const { messageCode } = note;
  const change = (action, details) => () => ask(action, { messageCode, ...details }).then(loadMessages);
  const remove = async () => {
    closeMessage();
    showPane('greeting');
    await change('deleteMessage', { receive: isReceived(note) })();
  };
  const buttons = [['delete-message', '삭제', remove]];
  if (isReceived(note)) buttons.unshift(['answer-message', '답장', () => writeMessage(note.sendUserId)]);
  else if (!isRecalled(note)) buttons.unshift(['recall-message', '회수', change('retrieveMessage')]);
  return buttons.map(([id, text, act]) => makeButton({ id, className: 'plain' }, text, act));
}

onEvent('messageReady', loadMessages);
onPush(['SendMessageEvent', 'ReadMessageEvent', 'DeleteMessageEvent', 'RetrieveMessageEvent'], refreshMessages);
document.querySelector('#new-message').addEventListener('click', () => writeMessage());
