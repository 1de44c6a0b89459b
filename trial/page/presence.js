// Whether people are there. The program tells each window of those who come and go; what was before, a new window hears
// from the main one.

import { onPush } from './program.js';
import { make } from './views.js';

export const PRESENCES = ['오프라인', '온라인', '자리 비움', '다른 용무 중', '수업 중', '회의 중'];

const presences = new Map(); // by user id
const windows = new BroadcastChannel('presence');

export const getPresence = (userId) => presences.get(userId) ?? 0;

// A dot, or a dot and a word; it changes when the person comes or goes.
export function makePresence(userId) {
  return show(make('span', { className: 'presence', data: { presenceOf: userId } }));
}

function show(dot) {
  dot.hidden = !presences.has(dot.dataset.presenceOf);
  dot.dataset.presence = getPresence(dot.dataset.presenceOf);
  dot.title = PRESENCES[dot.dataset.presence] ?? '';
  return dot;
}

function note(userId, presence) {
  presences.set(userId, presence);
  document.querySelectorAll(`[data-presence-of="${CSS.escape(userId)}"]`).forEach(show);
}

onPush(['presenceUpdate'], ({ users }) => {
  for (const { userId, icon } of users) {
    if (icon !== undefined) note(userId, Number(icon));
  }
});

windows.onmessage = ({ data: known }) => {
  const isMain = !window._kelInitData;
  if (isMain && !known) windows.postMessage(presences);
  for (const [userId, presence] of known ?? []) {
    if (!presences.has(userId)) note(userId, presence); // else the program has told since
  }
};
windows.postMessage(null); // a question
