// What one says of oneself, on the own profile: status, message and phone number.

import { getPresence, PRESENCES } from './presence.js';
import { ask, explain, onPush } from './program.js';
import { getMyId } from './session.js';
import { make, makeButton } from './views.js';

const statuses = make('div', { id: 'statuses', className: 'groups' }, ...PRESENCES.map((name, presence) => (
  makeButton({ hidden: name === '오프라인', data: { presence } }, name, () => change('changeStatus', { presence }))
)));
const notice = make('p', { id: 'own-profile-error', role: 'alert' });

export function makeStatusFields({ statusMsg }) {
  showStatus();
  notice.textContent = '';
  return [statuses, makeField('status-message', '상태 메시지', 'changeStatusMessage', 'statusMessage', statusMsg), notice];
}

export const makeMobileField = ({ mobile }) => makeField('own-mobile', '휴대전화', 'updateProfile', 'mobile', mobile);

function makeField(id, name, action, member, value = '') {
  const input = make('input', { id, value, placeholder: name, ariaLabel: name });
  input.addEventListener('change', () => change(action, { [member]: input.value }));
  return input;
}

async function change(action, details) {
  try {
    await ask(action, details);
    notice.textContent = '';
  } catch (error) {
    notice.textContent = explain(error, '변경하지 못했습니다.');
  }
}

// The program changes it, too, when one is away.
function showStatus() {
  const presence = getPresence(getMyId());
  for (const status of statuses.children) status.ariaPressed = Number(status.dataset.presence) === presence;
}

onPush(['presenceUpdate'], showStatus);
