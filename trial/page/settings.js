// What the user sets for this machine, on the own profile: whether the messenger starts with it, where notifications
// appear, and whether the list of rooms shows what was said last.

import { ask, explain } from './program.js';
import { make } from './views.js';

const CORNERS = { 'bottom-right': '오른쪽 아래', 'top-right': '오른쪽 위', 'bottom-left': '왼쪽 아래', 'top-left': '왼쪽 위' };

const rooms = document.querySelector('#rooms');
const notice = make('p', { className: 'hint', role: 'alert' });

export async function applyPreferences() {
  const { prefs = {} } = await ask('getLocalPrefs');
  rooms.classList.toggle('discreet', prefs.hidePreviews === 'yes');
}

async function hidePreviews(isOn) {
  const { ok, errorMsg } = await ask('setLocalPrefs', { prefs: { hidePreviews: isOn ? 'yes' : null } });
  if (!ok) throw { errorMessage: errorMsg };
  await applyPreferences();
}

export function makeSettingsForm() {
  notice.textContent = '';
  const autostart = makeSwitch('autostart', (enabled) => ask('setAutoStartEnabled', { enabled }));
  const discreet = makeSwitch('discreet', hidePreviews);
  discreet.checked = rooms.classList.contains('discreet');
  const options = Object.entries(CORNERS).map(([value, name]) => make('option', { value }, name));
  const corner = make('select', { name: 'corner', ariaLabel: '알림 위치' }, ...options);
  corner.addEventListener('change', () => set(() => ask('setNotificationPosition', { position: corner.value })));
  ask('getAutoStartEnabled').then(({ enabled }) => { autostart.checked = enabled; });
  ask('getNotificationPosition').then(({ position }) => { corner.value = position; });
  return make('form', { id: 'settings', className: 'settings' },
    make('label', { className: 'choice' }, '알림 위치', corner),
    make('label', { className: 'choice' }, '컴퓨터와 함께 시작', autostart),
    make('label', { className: 'choice' }, '대화 목록에서 내용 숨기기', discreet),
    notice);
}

function makeSwitch(name, apply) {
  const input = make('input', { type: 'checkbox', name });
  input.addEventListener('change', async () => {
    if (!await set(() => apply(input.checked))) input.checked = !input.checked;
  });
  return input;
}

// Whether the program did it.
async function set(change) {
  try {
    await change();
    notice.textContent = '';
    return true;
  } catch (error) {
    notice.textContent = explain(error, '변경하지 못했습니다.');
    return false;
  }
}
