// The list of rooms: first those that one has pinned there, then the favourites, then the one with the latest chat.

import { changeFavourites } from './favourites.js';
import { makeAvatar } from './people.js';
import { ask } from './program.js';
import { readContents } from './quotes.js';
import { getOpenRoom } from './room.js';
import { getMyId } from './session.js';
import { formatNews, nameRoom } from './texts.js';
import { clearList, fillList, isNews, make } from './views.js';

const list = document.querySelector('#rooms');
const view = document.querySelector('#room');
const star = document.querySelector('#favourite-room');

const FAVOURITE = 4; // in a room's "state"
const DELETED = -1; // "lastChatState"
const PAUSE = 1000; // ms between two requests for the list, which may be long

let rooms = [];
let refresh = 0;
let nextLoad = 0;

// What the list says of the open room: nothing while it isn't in there.
export const getListedRoom = () => rooms.find(({ channelCode }) => channelCode === getOpenRoom()) ?? {};

export const isMuted = (code) => rooms.some(({ channelCode, muteFlag }) => channelCode === code && muteFlag);

function markOpenRoom() {
  for (const line of list.querySelectorAll('.line')) {
    line.toggleAttribute('aria-current', line.dataset.channelCode === getOpenRoom());
  }
  star.setAttribute('aria-pressed', isFavourite(getListedRoom()));
  view.dataset.type = getListedRoom().channelType ?? '';
}

// Soon, and once for all that happens at the same time.
export function refreshRooms() {
  refresh ||= setTimeout(loadRooms, Math.max(100, nextLoad - performance.now()));
}

export async function loadRooms() {
  forgetRefresh();
  nextLoad = performance.now() + PAUSE;
  const { channels: summaries } = await ask('getChannelSummaries');
  const unread = new Map(summaries.map(({ channelCode, unreadCount }) => [channelCode, unreadCount]));
  try {
    rooms = (await ask('getChannelList')).channels;
  } catch {
    return; // not there yet: "channelReady" tells when
  }
  for (const room of rooms) room.unreadCount = unread.get(room.channelCode) ?? room.unreadCount;
  if (!isNews(list, rooms) || !await fillList(list, () => rooms.sort(compareRooms).map(makeRoomLine))) return;
  markOpenRoom();
  if (!rooms.length) list.append(make('p', { className: 'hint' }, '아직 대화가 없습니다. 동료에게 먼저 말을 걸어 보세요.'));
}

export function clearRooms() {
  rooms = [];
  forgetRefresh();
  clearList(list);
}

function forgetRefresh() {
  clearTimeout(refresh);
  refresh = 0;
}

const isFavourite = ({ state }) => (state & FAVOURITE) !== 0;

function compareRooms(one, other) {
  return other.pinnedDate - one.pinnedDate || isFavourite(other) - isFavourite(one) || other.lastChatDate - one.lastChatDate;
}

function makeRoomLine(room) {
  const name = nameRoom(room);
  const others = room.channelMemberList.filter(({ userId }) => userId !== getMyId());
  const news = room.unreadCount > 0 ? [make('span', { className: 'badge' }, room.unreadCount > 999 ? '999+' : room.unreadCount)] : [];
  const line = make('button', { className: 'line room', data: { channelCode: room.channelCode } },
    others.length === 1 ? makeAvatar(others[0]) : make('span', { className: 'avatar group', ariaHidden: 'true' }, room.memberCount),
    make('span', { className: 'name' }, name),
    make('span', { className: 'date' }, formatNews(room.lastChatDate)),
    make('span', { className: 'role' }, room.lastChatState === DELETED ? '🗑️ 삭제된 메시지입니다.' : readContents(room.lastChat).text),
    ...news);
  line.classList.toggle('favourite', isFavourite(room));
  line.classList.toggle('pinned', room.pinnedDate > 0);
  line.classList.toggle('muted', room.muteFlag === 1);
  return line;
}

document.addEventListener('roomchange', markOpenRoom);
document.addEventListener('favouriteschange', refreshRooms);
star.addEventListener('click', () => {
  const channelName = document.querySelector('#room-name').textContent;
  changeFavourites(isFavourite(getListedRoom()) ? 'removeChannelFavorite' : 'addChannelFavorite', { channelCode: getOpenRoom(), channelName });
});
