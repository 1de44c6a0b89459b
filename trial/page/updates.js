// The program's version, and the notice of a newer one.

import { isPanel } from './panel.js';
import { ask, onPush, tell } from './program.js';

const version = document.querySelector('#version');
const notice = document.querySelector('#update');

async function showVersion() {
  version.textContent = `버전 ${(await ask('getAppVersion')).currentVersion}`;
}

function offer({ latestVersion, mandatory }) {
  notice.querySelector('span').textContent = mandatory
    ? '이 버전은 더 이상 지원되지 않습니다.'
    : `새 버전 ${latestVersion}이 나왔습니다.`;
  notice.hidden = false;
}

if (!isPanel()) {
  onPush(['updateAvailable', 'forceUpdate'], offer);
  onPush(['updateNotFound'], () => { version.textContent = '최신 버전입니다.'; });
  onPush(['updateError'], () => { version.textContent = '업데이트하지 못했습니다.'; });
  notice.querySelector('button').addEventListener('click', () => tell('applyUpdate'));
  version.addEventListener('click', () => tell('checkForUpdate'));
  showVersion();
}
