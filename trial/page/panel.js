// The colleagues in a window of their own, a panel. Who is chosen there is shown in the main window.

import { showList } from './lists.js';
import { showProfile } from './profile.js';
import { tell } from './program.js';

const root = document.querySelector('#root');

export const isPanel = () => window._kelInitData?.page === 'panel';

export function arrangePanel() {
  root.dataset.panel = window._kelInitData.nav;
  document.querySelector('#caption span').textContent = '동료';
  document.querySelector('[data-action=closeApp]').dataset.action = 'closeWindow';
  showList('everybody');
}

export const showInMainWindow = (userId) => tell('navigateMain', { nav: 'profile', params: { userId } });

window.addEventListener('kelNavigate', ({ detail }) => {
  if (detail.nav === 'profile') showProfile(detail.userId);
});
document.querySelector('#pop-out-people').addEventListener('click', () => {
  tell('openWindow', { type: 'panel', nav: 'people', displayName: '동료', width: 360, height: 640 });
});
