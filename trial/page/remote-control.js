// Two who talk to each other show each other their PCs: each opens the program with a link, the other one's comes by chat.

import { ask, explain, post } from './program.js';
import { getOpenRoom } from './room.js';

const watch = document.querySelector('#remote-control');
const show = document.querySelector('#show-pc');

function onClick(button, path, begin) {
  const { title } = button;
  button.addEventListener('click', async () => {
    try {
      const channelCode = getOpenRoom();
      await begin(await post(path, { channelCode }), (contents, remoteControl) => (
        ask('sendChat', { channelCode, contents, additional: { remoteControl } })));
      button.title = title;
    } catch (error) {
      button.title = explain(error, '원격제어를 시작하지 못했습니다.');
    }
  });
}

onClick(watch, 'startremotecontrol', async ({ viewerNonce, hostNonce }, send) => {
  if (hostNonce) await send('제가 그 PC를 봐도 될까요?', { mode: 'host', nonce: hostNonce });
  window.location = `qzremote://view?nonce=${viewerNonce}`;
});

onClick(show, 'showremotescreen', async ({ viewerNonce, hostNonce }, send) => {
  await send('제 PC를 봐 주세요.', { mode: 'view', nonce: viewerNonce });
  window.location = `qzremote://host?nonce=${hostNonce}`;
});
