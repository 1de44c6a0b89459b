// A new room, or more people for an old one: while this form is open, a click on people in the lists takes them in.

import { showList } from './lists.js';
import { findPerson, makeAvatar } from './people.js';
import { ask, askByName, explain } from './program.js';
import { closeRoom, openRoom } from './room.js';
import { getMyId } from './session.js';
import { nameRoom } from './texts.js';
import { make, showPane } from './views.js';

const form = document.querySelector('#new-room');
const chosen = document.querySelector('#chosen');
const name = document.querySelector('#new-room-name');
const button = document.querySelector('#create-room');
const notice = document.querySelector('#new-room-error');

let room; // that they are invited to; none for a new one

const isInvitation = () => room !== undefined;

export const isChoosing = () => !form.hidden;

export function chooseRoomMembers(invitedTo) {
  room = invitedTo;
  closeRoom();
  showList('everybody');
  form.querySelector('h1').textContent = isInvitation() ? `‘${nameRoom(room)}’에 초대` : '새 대화';
  button.textContent = isInvitation() ? '초대하기' : '대화 시작';
  document.querySelector('#conferences').hidden = isInvitation();
  chosen.replaceChildren();
  name.value = '';
  update();
  showPane('new-room');
}

// In, or out again.
export async function choosePerson(userId) {
  const known = chosen.querySelector(`[data-user-id="${CSS.escape(userId)}"]`);
  if (known) known.remove();
  else if (userId !== getMyId()) {
    const person = await findPerson(userId);
    const chip = make('button', { type: 'button', className: 'chip', title: '빼기', data: { userId } }, makeAvatar(person), person.userName);
    chip.addEventListener('click', () => choosePerson(userId));
    chosen.append(chip);
  }
  update();
}

export async function talkTo(userId) {
  const { channelCode } = await askByName('createChatRoom', { userId });
  await openRoom(channelCode);
}

const getChosenIds = () => [...chosen.children].map(({ dataset }) => dataset.userId);

function update() {
  const count = chosen.children.length;
  button.disabled = count === 0;
  name.hidden = isInvitation() || count < 2;
  notice.textContent = '';
}

async function invite(userIds) {
  const { channelCode, channelType } = room;
  if (channelType === 'CONFERENCE') await ask('inviteConference', { channelCode, userIds });
  else await ask('addChannelMember', { channelCode, users: userIds.map((userId) => ({ userId })) });
  await openRoom(channelCode);
}

async function create(event) {
  event.preventDefault();
  const userIds = getChosenIds();
  button.disabled = true;
  try {
    if (isInvitation()) await invite(userIds);
    else if (userIds.length === 1) await talkTo(userIds[0]);
    else {
      const { channelCode } = await askByName('createGroupChatRoom', { channelName: name.value.trim(), userIds });
      await openRoom(channelCode);
    }
  } catch (error) {
    update();
    notice.textContent = explain(error, isInvitation() ? '초대하지 못했습니다.' : '대화방을 만들지 못했습니다.');
  }
}

form.addEventListener('submit', create);
