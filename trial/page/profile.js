// One person's profile; while nobody is chosen, a greeting.

import { makeGroupChooser } from './favourites.js';
import { describeRole, flatten, makeAvatar } from './people.js';
import { writeMessage } from './messages.js';
import { talkTo } from './new-room.js';
import { makeOwnDevicesForm } from './own-devices.js';
import { makeMobileField, makeStatusFields } from './own-profile.js';
import { ask, explain, onPush } from './program.js';
import { makeGuestForm } from './remote-guests.js';
import { makeRetentionForm } from './retention.js';
import { getMyId } from './session.js';
import { makeSettingsForm } from './settings.js';
import { make, makeButton, showPane } from './views.js';

const FACTS = { mobile: '휴대전화', email: '이메일', companyName: '회사' };

const profile = document.querySelector('#profile');
const greeting = document.querySelector('#greeting');

let chosenId;

export async function showProfile(userId) {
  chosenId = userId;
  let contents;
  try {
    contents = describe(flatten((await ask('openUserDetail', { userId })).user));
  } catch (error) {
    contents = [make('p', { className: 'hint' }, explain(error, '프로필을 불러오지 못했습니다.'))];
  }
  if (chosenId !== userId) return; // somebody else was chosen meanwhile
  profile.replaceChildren(...contents);
  showPane('profile');
}

export function showGreeting({ userName }) {
  chosenId = undefined;
  const title = `${greetingAt(new Date().getHours())}${userName ? `, ${userName} 님` : ''}`;
  greeting.innerHTML = '<svg class="mark"><use href="#mark" /></svg>';
  greeting.append(make('h1', {}, title), make('p', { className: 'intro' }, '대화를 열거나 동료를 골라 보세요.'), makeGuestForm());
  showPane('greeting');
}

onPush(['OrgUserEvent'], ({ userId }) => {
  // One's own fields know what was typed into them.
  if (userId === chosenId && userId !== getMyId() && !profile.hidden) showProfile(userId);
});

function describe(person) {
  const isMe = person.userId === getMyId();
  const facts = Object.entries(FACTS).filter(([key]) => isMe || person[key]);
  return [
    makeAvatar(person),
    make('h1', {}, person.userName),
    make('p', { className: 'intro' }, describeRole(person)),
    ...(isMe ? makeStatusFields(person) : [make('p', { className: 'status-message' }, person.statusMsg ?? '')]),
    make('dl', {}, ...facts.map(([key, name]) => (
      make('div', {}, make('dt', {}, name), make('dd', {}, isMe && key === 'mobile' ? makeMobileField(person) : person[key]))
    ))),
    ...(isMe ? [makeOwnDevicesForm(), makeGuestForm(), makeRetentionForm(), makeSettingsForm()] : [
      makeGroupChooser(person),
      makeButton({ id: 'talk', className: 'main' }, '대화하기', () => talkTo(person.userId)),
      makeButton({ id: 'write-message', className: 'plain' }, '쪽지 보내기', () => writeMessage(person.userId)),
    ]),
  ];
}

function greetingAt(hour) {
  if (hour < 5) return '늦은 밤까지 수고 많으세요';
  if (hour < 12) return '좋은 아침이에요';
  if (hour < 18) return '좋은 오후예요';
  return '오늘도 수고하셨어요';
}
