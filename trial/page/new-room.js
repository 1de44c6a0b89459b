// A new room: while this form is open, a click on people in the lists takes them in.

import { findPerson, makeAvatar } from './people.js';
import { askByName, explain } from './program.js';
import { openRoom } from './room.js';
import { getMyId } from './session.js';
import { make, showPane } from './views.js';

const form = document.querySelector('#new-room');
const chosen = document.querySelector('#chosen');
const name = document.querySelector('#new-room-name');
const button = document.querySelector('#create-room');
const notice = document.querySelector('#new-room-error');

export const isChoosing = () => !form.hidden;

export function chooseRoomMembers() {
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
  name.hidden = count < 2;
  notice.textContent = '';
}

async function create(event) {
  event.preventDefault();
  const userIds = getChosenIds();
  button.disabled = true;
  try {
    if (userIds.length === 1) await talkTo(userIds[0]);
    else {
      const { channelCode } = await askByName('createGroupChatRoom', { channelName: name.value.trim(), userIds });
      await openRoom(channelCode);
    }
  } catch (error) {
    update();
    notice.textContent = explain(error, '대화방을 만들지 못했습니다.');
  }
}

form.addEventListener('submit', create);
