// Opens the PC of somebody who isn't a colleague. He reads out the number that his program shows, or gets one from here.

import { explain, post } from './program.js';
import { make, makeButton } from './views.js';

export function makeGuestForm() {
  const code = make('input', {
    placeholder: '접속번호 6자리', ariaLabel: '접속번호', inputMode: 'numeric', autocomplete: 'off',
    pattern: '(\\D*\\d){6}\\D*', required: true });
  const notice = make('p', { role: 'status' });

  async function open(path, body, describe) {
    try {
      const answer = await post(path, body);
      notice.textContent = describe(answer);
      window.location = `qzremote://view?nonce=${answer.viewerNonce}`;
    } catch (error) {
      notice.textContent = explain(error, '원격제어를 시작하지 못했습니다.');
    }
  }

  const form = make('form', { className: 'remote-guest' }, code, make('button', { className: 'main' }, 'PC 보기'),
    makeButton({ className: 'plain', type: 'button' }, '새 번호 만들기', () => (
      open('inviteremoteguest', {}, (answer) => `상대방이 QZ Remote에 입력할 번호: ${answer.code}`))), notice);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    open('findremoteguest', { code: code.value.replace(/\D/g, '') }, () => '');
  });
  return form;
}
