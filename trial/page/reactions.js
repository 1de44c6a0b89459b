// What stands below a message: what it asks for, and how people have reacted to it.

import { getMyId } from './session.js';
import { make } from './views.js';

export const QUICK_REACTIONS = ['👍', '❤️', '😂', '🎉', '👀'];

export function makeReactions(reactions) {
  return make('div', { className: 'reactions' }, ...Object.entries(reactions).map(([reaction, userIds]) => (
    make('button', { ariaPressed: userIds.includes(getMyId()), data: { reaction } }, `${reaction} ${userIds.length}`)
  )));
}

// A colleague wants to see this PC, or to show the own one.
export const makeRemoteInvitation = ({ mode, nonce }) => (
  make('a', { className: 'remote', href: `qzremote://${mode}?nonce=${nonce}` }, mode === 'host' ? '내 PC 보여 주기' : 'PC 보기'));

export function makeVote({ options, votes = {}, closed }) {
  const voterCount = new Set(Object.values(votes).flat()).size;
  return make('div', { className: 'vote' },
    ...options.map((text, option) => makeOption(text, option, votes[option] ?? [], { voterCount, closed })),
    make('p', {}, closed ? `투표 마감 · ${voterCount}명 참여` : `${voterCount}명 참여`));
}

function makeOption(text, option, userIds, { voterCount, closed }) {
  const button = make('button', { ariaPressed: userIds.includes(getMyId()), disabled: closed, data: { option } },
    make('span', {}, text), make('span', {}, userIds.length));
  button.style.setProperty('--share', `${(100 * userIds.length) / (voterCount || 1)}%`);
  return button;
}
