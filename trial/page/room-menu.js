// What one can do with the open room beside talking there.

import { makeNameInput, openDialog } from './dialog.js';
import { chooseRoomMembers } from './new-room.js';
import { ask, explain, tell } from './program.js';
import { getOpenRoom, leaveRoom, reloadRoom } from './room.js';
import { getListedRoom, isMuted, refreshRooms } from './rooms.js';
import { nameRoom } from './texts.js';

const TOO_MANY_PINS = -10;

const menu = document.querySelector('#room-menu');
const pin = document.querySelector('#pin-room');
const notice = document.querySelector('#lists-error');
const code = document.querySelector('#conference-code');
const mute = document.querySelector('#mute-room');

const isPinned = () => getListedRoom().pinnedDate > 0;

// A direct conversation stays as it is, and others come only to a conference by themselves.
function showActions() {
  const { channelCode, channelType = 'DM' } = getListedRoom();
  pin.textContent = isPinned() ? '고정 해제' : '목록 맨 위에 고정';
  mute.textContent = isMuted(channelCode) ? '알림 켜기' : '알림 끄기';
  for (const id of ['invite', 'rename-room']) document.getElementById(id).hidden = channelType === 'DM';
  code.hidden = channelType !== 'CONFERENCE';
  code.textContent = `회의 코드 ${channelCode}`;
}

async function togglePin() {
  const { errorCode, limit } = await ask('setChannelPin', { channelCode: getOpenRoom(), pinned: !isPinned() });
  const fault = errorCode === TOO_MANY_PINS ? `대화방은 ${limit}개까지 고정할 수 있습니다.` : '고정 상태를 저장하지 못했습니다.';
  notice.textContent = errorCode ? fault : '';
  refreshRooms();
}

async function toggleMute() {
  const channelCode = getOpenRoom();
  try {
    await ask('setRoomNotification', { channelCode, on: isMuted(channelCode) });
    notice.textContent = '';
    refreshRooms();
  } catch (error) {
    notice.textContent = explain(error, '알림 설정을 바꾸지 못했습니다.');
  }
}

function leave() {
  const channelCode = getOpenRoom();
  openDialog(`‘${document.querySelector('#room-name').textContent}’에서 나갈까요?`, {}, async () => {
    await ask('removeChannel', { channelCodeList: [channelCode] });
    leaveRoom(channelCode);
    tell('closeWindow', { windowType: 'chat', entityKey: channelCode }); // if it has one of its own
    refreshRooms();
  });
}

function rename() {
  const channelCode = getOpenRoom();
  openDialog('대화방 이름 바꾸기', { channelName: makeNameInput('대화방 이름', nameRoom(getListedRoom())) }, async (typed) => {
    const answer = await ask('setChannelName', { channelCode, ...typed });
    if (answer.errorCode) throw answer;
    refreshRooms();
    reloadRoom();
  });
}

function openCollection() {
  const { channelCode } = getListedRoom();
  tell('openWindow', { type: 'collect', channelCode, displayName: `${nameRoom(getListedRoom())} 모아보기` });
}

menu.addEventListener('toggle', showActions);
document.addEventListener('click', ({ target }) => {
  if (!target.closest('#room-menu summary, #conference-code')) menu.open = false;
});
document.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') menu.open = false;
});
pin.addEventListener('click', togglePin);
mute.addEventListener('click', toggleMute);
document.querySelector('#leave-room').addEventListener('click', leave);
document.querySelector('#rename-room').addEventListener('click', rename);
document.querySelector('#open-collection').addEventListener('click', openCollection);
document.querySelector('#invite').addEventListener('click', () => chooseRoomMembers(getListedRoom()));
