// Opens the PC of the person whom one talks to, in a window of its own.

import { ask, explain, post } from './program.js';
import { getOpenRoom } from './room.js';
import { getListedRoom } from './rooms.js';

const button = document.querySelector('#remote-control');
const { title } = button;

document.addEventListener('roomchange', () => { button.hidden = getListedRoom().channelType !== 'DM'; });
button.addEventListener('click', async () => {
  try {
    const channelCode = getOpenRoom();
    const { viewerNonce, hostNonce } = await post('startremotecontrol', { channelCode });
    if (hostNonce) await ask('sendChat', { channelCode, contents: '제가 그 PC를 봐도 될까요?', additional: { remoteControl: { nonce: hostNonce } } });
    window.location = `qzremote://view?nonce=${viewerNonce}`;
    button.title = title;
  } catch (error) {
    button.title = explain(error, '원격제어를 시작하지 못했습니다.');
  }
});
