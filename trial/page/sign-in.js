// The sign-in form.

import { askByName, explain, tell } from './program.js';
import { showView } from './views.js';

const form = document.querySelector('#sign-in');
const userId = document.querySelector('#user-id');
const password = document.querySelector('#password');
const staySignedIn = document.querySelector('#stay-signed-in');
const button = document.querySelector('#sign-in-button');
const notice = document.querySelector('#sign-in-error');

let onSignedIn;

export function offerSignIn(whenSignedIn) {
  onSignedIn = whenSignedIn;
  showView('sign-in');
  setBusy(false);
  password.value = '';
  (userId.value ? password : userId).focus();
}

export function showSignInNotice(text) {
  notice.textContent = text;
}

function setBusy(isBusy) {
  button.disabled = isBusy;
  button.textContent = isBusy ? '로그인하는 중…' : '로그인';
}

async function signIn(event) {
  event.preventDefault();
  showSignInNotice('');
  setBusy(true);
  try {
    const answer = await askByName('login', { userId: userId.value.trim(), password: password.value });
    tell('SetCredential', { userId: userId.value.trim(), autoLogin: staySignedIn.checked });
    onSignedIn(answer);
  } catch (error) {
    showSignInNotice(explain(error, '로그인하지 못했습니다.'));
    setBusy(false);
    password.select();
  }
}

form.addEventListener('submit', signIn);
