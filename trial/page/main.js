// From the start of the page to the main view, and back to the sign-in form when the session ends.

import './attaching.js';
import './capture.js';
import './chat-menu.js';
import './composer.js';
import './exporting.js';
import './field-menu.js';
import { showConnection } from './connection.js';
import { openMainView, closeMainView } from './main-view.js';
import './news.js';
import { isPanel } from './panel.js';
import './pokes.js';
import { ask, askByName, explain, isInsideProgram, onEvent, onPush, tell } from './program.js';
import './room-search.js';
import { closeSession, getMyId, openSession } from './session.js';
import { offerSignIn, showSignInNotice } from './sign-in.js';
import './updates.js';
import { isView, showView } from './views.js';

const startNotice = document.querySelector('#start-notice');
const otherAccount = document.querySelector('#other-account');

function enter({ userId }) {
  showSignInNotice('');
  openSession(userId);
  showConnection('up');
  showView('main');
  openMainView();
}

function leave() {
  closeSession();
  closeMainView();
  offerSignIn(enter);
}

const pause = (seconds) => new Promise((resolve) => { setTimeout(resolve, seconds * 1000); });

// The program's own trouble, a full disk say, is for the user to mend. A server comes back without him.
function explainDelay(error) {
  const isOwnTrouble = error.errorCode === -1 && error.errorMessage !== 'HI failed';
  return isOwnTrouble ? explain(error) : '서버에 연결할 수 없습니다.';
}

// Tries until it works, the program ends the session, or somebody wants to sign in by hand.
async function signInByItself() {
  for (let patience = 2; isView('starting'); patience = Math.min(patience * 2, 30)) {
    try {
      return enter(await askByName('autoLogin'));
    } catch (error) {
      startNotice.textContent = `${explainDelay(error)}\n잠시 후 다시 시도합니다.`;
      otherAccount.hidden = false;
      await pause(patience);
    }
  }
}

let enteringByPortal;

// The company's portal may have started the program with a ticket that signs its user in. Also enters when this page
// was loaded anew while somebody is signed in. A ticket that is refused changes nothing.
function enterByPortal() {
  if (enteringByPortal) tell('checkPortalTicket'); // for a newer ticket, whose answer takes the place of the other's
  enteringByPortal ??= askByName('checkPortalTicket')
    .then((answer) => { if (answer.userId) enter(answer); })
    .catch(() => {
      if (!isView('main')) showSignInNotice('포털에서 로그인하지 못했습니다. 다시 로그인해 주세요.');
    })
    .finally(() => { enteringByPortal = undefined; });
  return enteringByPortal;
}

// A locked keyring first asks its user, who may rather sign in by hand.
async function findSavedLogin() {
  const delay = setTimeout(() => {
    startNotice.textContent = '저장된 로그인을 찾고 있습니다.\n키링이 비밀번호를 물으면 입력해 주세요.';
    otherAccount.hidden = false;
  }, 1000);
  const login = await ask('GetCredential');
  clearTimeout(delay);
  startNotice.textContent = '';
  return login;
}

async function start() {
  showView('starting');
  if (!isInsideProgram()) {
    startNotice.textContent = '이 화면은 메신저 안에서 열어 주세요.';
    return;
  }
  await enterByPortal();
  if (!isView('starting')) return;
  const { userId, autoLogin } = await findSavedLogin();
  if (!isView('starting')) return;
  if (userId) document.querySelector('#user-id').value = userId;
  if (autoLogin || getMyId()) await signInByItself();
  else offerSignIn(enter);
}

otherAccount.addEventListener('click', () => offerSignIn(enter));

// The program calls this at the end of every session, whoever ended it.
window._logoutResolve = leave;

onEvent('forceLogout', ({ reason }) => {
  if (reason === 'USER_LOGOUT') tell('logout'); // chosen in the tray's menu
  else showSignInNotice('로그인이 만료되었습니다. 다시 로그인해 주세요.');
});
onPush(['DualConnectionKickEvent'], () => {
  showSignInNotice('다른 기기에서 로그인하여 이 기기에서는 로그아웃되었습니다.');
});

// The program calls this when the page of a panel is there. It answers nothing before.
window.initPage = async () => {
  const state = await ask('getClientState');
  if (state.needLogin) startNotice.textContent = '메신저 창에서 먼저 로그인해 주세요.';
  else enter(state);
};

if (!isPanel()) {
  onPush(['portalLaunch'], enterByPortal);
  start();
}
