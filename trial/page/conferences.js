// Conferences: rooms that others join by their code and password.

import { makeNameInput, openDialog } from './dialog.js';
import { askByName } from './program.js';
import { openRoom } from './room.js';

const makePasswordInput = (label) => ({ placeholder: label, ariaLabel: label, type: 'password', autocomplete: 'off' });

function ask(title, action, inputs) {
  openDialog(title, inputs, async (typed) => {
    const { channelCode } = await askByName(action, typed);
    await openRoom(channelCode);
  });
}

document.querySelector('#create-conference').addEventListener('click', () => {
  ask('새 회의', 'createConference', { channelName: makeNameInput('회의 이름'), password: makePasswordInput('비밀번호 (선택)') });
});
document.querySelector('#join-conference').addEventListener('click', () => {
  ask('회의 참여', 'joinConference', { channelCode: makeNameInput('회의 코드'), password: makePasswordInput('비밀번호') });
});
