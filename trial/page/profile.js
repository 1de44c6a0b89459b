// One person's profile; while nobody is chosen, a greeting.

import { describeRole, flatten, makeAvatar } from './people.js';
import { ask, explain } from './program.js';
import { make } from './views.js';

const FACTS = { mobile: '휴대전화', email: '이메일', companyName: '회사' };

const profile = document.querySelector('#profile');

export async function showProfile(userId) {
  profile.dataset.userId = userId;
  let contents;
  try {
    contents = describe(flatten((await ask('openUserDetail', { userId })).user));
  } catch (error) {
    contents = [make('p', { className: 'hint' }, explain(error, '프로필을 불러오지 못했습니다.'))];
  }
  if (profile.dataset.userId === userId) profile.replaceChildren(makeBackButton(), ...contents);
}

export function showGreeting({ userName }) {
  delete profile.dataset.userId;
  const title = `${greetingAt(new Date().getHours())}${userName ? `, ${userName} 님` : ''}`;
  profile.innerHTML = '<svg class="mark"><use href="#mark" /></svg>';
  profile.append(
    make('h1', {}, title),
    make('p', { className: 'intro' }, '동료를 고르면 프로필이 여기에 보입니다.'),
  );
}

function describe(person) {
  const facts = Object.entries(FACTS).filter(([key]) => person[key]);
  return [
    makeAvatar(person),
    make('h1', {}, person.userName),
    make('p', { className: 'intro' }, describeRole(person)),
    make('dl', {}, ...facts.map(([key, name]) => make('div', {}, make('dt', {}, name), make('dd', {}, person[key])))),
  ];
}

function makeBackButton() {
  const button = make('button', { className: 'icon back', title: '목록으로' });
  button.innerHTML = '<svg><use href="#back" /></svg>';
  button.addEventListener('click', () => { delete profile.dataset.userId; });
  return button;
}

function greetingAt(hour) {
  if (hour < 5) return '늦은 밤까지 수고 많으세요';
  if (hour < 12) return '좋은 아침이에요';
  if (hour < 18) return '좋은 오후예요';
  return '오늘도 수고하셨어요';
}
