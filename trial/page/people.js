// How people look everywhere on the page: their picture, their line in a list, and whether they are there.

import { ask, onPush } from './program.js';
import { make } from './views.js';

export const PRESENCES = ['오프라인', '온라인', '자리 비움', '다른 용무 중', '수업 중', '회의 중'];
const INITIALS = 'ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ';
const HUES = [212, 168, 28, 262, 338, 190, 48, 300];

const presences = new Map(); // by user id

export const getPresence = (userId) => presences.get(userId) ?? 0;

// The program gives some people with their details apart.
export const flatten = ({ userInfo, ...user }) => ({ ...userInfo, ...user });

// With nothing but the name when the program can't tell more.
export async function findPerson(userId, userName = '') {
  try {
    return flatten((await ask('openUserDetail', { userId })).user);
  } catch {
    return { userId, userName };
  }
}

export const describeRole = ({ posName, deptName }) => [deptName, posName].filter(Boolean).join(' · ');

export function makeAvatar({ userId, userName = '' }) {
  const avatar = make('span', { className: 'avatar', ariaHidden: 'true' }, userName.slice(-2), makePresence(userId));
  const letters = [...userId].reduce((sum, letter) => sum + letter.codePointAt(0), 0);
  avatar.style.setProperty('--hue', HUES[letters % HUES.length]);
  return avatar;
}

// A dot, or a dot and a word; it changes when the person comes or goes.
export function makePresence(userId) {
  return showPresence(make('span', { className: 'presence', data: { presenceOf: userId } }));
}

function showPresence(dot) {
  dot.hidden = !presences.has(dot.dataset.presenceOf); // a new window hears only of those who come and go
  dot.dataset.presence = getPresence(dot.dataset.presenceOf);
  dot.title = PRESENCES[dot.dataset.presence] ?? '';
  return dot;
}

// `keyword` is marked in the name; `aside` stands at the end of the line.
export function fillPersonLine(line, person, { keyword = '', aside = '' } = {}) {
  line.replaceChildren(
    makeAvatar(person),
    make('span', { className: 'name' }, ...mark(person.userName ?? '', keyword)),
    make('span', { className: 'role' }, describeRole(person)),
    make('span', { className: 'aside' }, aside),
  );
  return line;
}

export function makePersonLine(person, extras) {
  return fillPersonLine(make('button', { className: 'line', data: { userId: person.userId } }), person, extras);
}

const toInitials = (text) => text.replace(/[가-힣]/g, (syllable) => INITIALS[Math.floor((syllable.charCodeAt(0) - 0xac00) / 588)]);

// Where the keyword stands in the text, or the initial consonants that it consists of.
export function mark(text, keyword) {
  const wanted = keyword.trim().toLowerCase();
  const begin = wanted ? Math.max(text.toLowerCase().indexOf(wanted), toInitials(text).indexOf(wanted)) : -1;
  if (begin < 0) return [text];
  const end = begin + wanted.length;
  return [text.slice(0, begin), make('mark', {}, text.slice(begin, end)), text.slice(end)];
}

onPush(['presenceUpdate'], ({ users }) => {
  for (const { userId, icon } of users) {
    if (icon === undefined) continue;
    presences.set(userId, Number(icon));
    document.querySelectorAll(`[data-presence-of="${CSS.escape(userId)}"]`).forEach(showPresence);
  }
});
