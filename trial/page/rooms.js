// The list of rooms: favourites first, and then the one with the latest chat.

import { changeFavourites } from './favourites.js';
import { makeAvatar } from './people.js';
import { ask } from './program.js';
import { getOpenRoom } from './room.js';
import { getMyId } from './session.js';
import { formatNews, nameRoom } from './texts.js';
import { clearList, isNews, make } from './views.js';

const list = document.querySelector('#rooms');
const star = document.querySelector('#favourite-room');

const FAVOURITE = 4; // in a room's "state"
const PAUSE = 1000; // ms between two requests for the list, which may be long

let refresh = 0;
let nextLoad = 0;

const isOpenRoomFavourite = () => list.querySelector('.favourite[aria-current]') !== null;

function markOpenRoom() {
  for (const line of list.querySelectorAll('.line')) {
    line.toggleAttribute('aria-current', line.dataset.channelCode === getOpenRoom());
  }
  star.setAttribute('aria-pressed', isOpenRoomFavourite());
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
  let rooms;
  try {
    rooms = (await ask('getChannelList')).channels;
  } catch {
    return; // not there yet: "channelReady" tells when
  }
  for (const room of rooms) room.unreadCount = unread.get(room.channelCode) ?? room.unreadCount;
  if (!isNews(list, rooms)) return;
  list.replaceChildren(...rooms.sort(compareRooms).map(makeRoomLine));
  markOpenRoom();
  if (!rooms.length) list.append(make('p', { className: 'hint' }, '아직 대화가 없습니다. 동료에게 먼저 말을 걸어 보세요.'));
}

export function clearRooms() {
  forgetRefresh();
  clearList(list);
}

function forgetRefresh() {
  clearTimeout(refresh);
  refresh = 0;
}

const isFavourite = ({ state }) => (state & FAVOURITE) !== 0;

function compareRooms(one, other) {
  return isFavourite(other) - isFavourite(one) || other.lastChatDate - one.lastChatDate;
}

function makeRoomLine(room) {
  const name = nameRoom(room);
  const others = room.channelMemberList.filter(({ userId }) => userId !== getMyId());
  const news = room.unreadCount > 0 ? [make('span', { className: 'badge' }, room.unreadCount > 999 ? '999+' : room.unreadCount)] : [];
  return make('button', { className: isFavourite(room) ? 'line room favourite' : 'line room', data: { channelCode: room.channelCode } },
    others.length === 1 ? makeAvatar(others[0]) : make('span', { className: 'avatar group', ariaHidden: 'true' }, room.memberCount),
    make('span', { className: 'name' }, name),
    make('span', { className: 'date' }, formatNews(room.lastChatDate)),
    make('span', { className: 'role' }, room.lastChat),
    ...news);
}

document.addEventListener('roomchange', markOpenRoom);
document.addEventListener('favouriteschange', refreshRooms);
star.addEventListener('click', () => {
  const channelName = document.querySelector('#room-name').textContent;
  changeFavourites(isOpenRoomFavourite() ? 'removeChannelFavorite' : 'addChannelFavorite', { channelCode: getOpenRoom(), channelName });
});
