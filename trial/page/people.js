// How people look everywhere on the page: their picture, and their line in a list.

import { makePresence } from './presence.js';
import { ask } from './program.js';
import { make } from './views.js';

const INITIALS = 'ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ';
const HUES = [212, 168, 28, 262, 338, 190, 48, 300];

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
