// One's own PCs, on the own profile: each opens from here, without anybody there.

import { explain, post } from './program.js';
import { make, makeButton } from './views.js';

const devices = make('dl');
const notice = make('p', { className: 'hint', role: 'status' });

export function makeOwnDevicesForm() {
  notice.textContent = '';
  list();
  const add = makeButton({ id: 'add-own-device' }, '기기 추가', () => attempt(addDevice));
  return make('section', { id: 'own-devices', className: 'settings' },
    make('h2', { className: 'choice' }, '원격', add), devices, notice);
}

const list = () => attempt(async () => {
  devices.replaceChildren(...(await post('listowndevices')).devices.map(describe));
});

const describe = ({ deviceId, name }) => make('div', {}, make('dt', {}, name), make('dd', {},
  makeButton({ className: 'connect' }, '연결', () => attempt(async () => {
    window.location = `qzremote://view?nonce=${(await post('connectowndevice', { deviceId })).viewerNonce}`;
  })),
  makeButton({ className: 'remove' }, '삭제', () => attempt(async () => {
    await post('removeowndevice', { deviceId });
    await list();
  }))));

// This PC opens the link. For another one there is the code.
async function addDevice() {
  const { code } = await post('addowndevice');
  notice.textContent = `다른 PC에서는 QZ Remote에 이 코드를 입력해 주세요: ${code}`;
  window.location = `qzremote://own?code=${code}`;
}

async function attempt(action) {
  try {
    await action();
  } catch (error) {
    notice.textContent = explain(error, '원격 기기에 연결하지 못했습니다.');
  }
}

// One may have added this PC meanwhile, in the other program.
window.addEventListener('focus', () => {
  if (devices.isConnected) list();
});
