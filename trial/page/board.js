// The issues of a project in columns, by state. The mouse carries a card to another column; a click opens the issue in a
// window of its own.

import { STATES, findPeople, formatDue } from './issues.js';
import { makeAvatar } from './people.js';
import { tell } from './program.js';
import { clearList, isNews, make } from './views.js';

const board = document.querySelector('#board');
const CARRIED = 6; // pixels from where the mouse was pressed; less is a click

// `move(issueCode, state)` is done when the board shows what came of it.
export async function showBoard(issues, move) {
  if (!isNews(board, issues)) return;
  const people = await findPeople(issues.map(({ assigneeUserId }) => assigneeUserId));
  const columns = new Map(Object.entries(STATES).map(([state, name]) => [state, makeColumn(state, name)]));
  for (const issue of issues.sort((one, other) => getUrgency(one) - getUrgency(other))) {
    const card = makeCard(issue, people.get(issue.assigneeUserId));
    card.addEventListener('pointerdown', (press) => { if (press.button === 0) carry(card, press, move); });
    (columns.get(issue.issueStatus) ?? columns.get('TODO')).lastChild.append(card);
  }
  for (const column of columns.values()) column.querySelector('.count').textContent = column.lastChild.childElementCount;
  board.replaceChildren(...columns.values());
}

export const clearBoard = () => clearList(board);

const getUrgency = ({ dueDate }) => dueDate || Number.MAX_SAFE_INTEGER;

const makeColumn = (state, name) => (
  make('section', { className: 'column', data: { state } },
    make('h2', {}, name, make('span', { className: 'count' })),
    make('div', {})));

function makeCard(issue, assignee) {
  const { issueCode, projectCode, title, priority, commentCount } = issue;
  const comments = commentCount ? [make('span', {}, `💬 ${commentCount}`)] : [];
  const card = make('button', { className: 'card', data: { issueCode, priority } },
    make('span', { className: 'title' }, title),
    make('span', { className: 'facts' }, make('span', {}, formatDue(issue)), ...comments),
    ...assignee ? [makeAvatar(assignee)] : []);
  card.addEventListener('click', () => {
    tell('openWindow', { type: 'issue', issueCode, projectCode, displayName: title });
  });
  return card;
}

const findColumn = ({ clientX, clientY }) => document.elementFromPoint(clientX, clientY)?.closest('.column');

// As long as the button is down. Over a column the card is let through to it.
function carry(card, press, move) {
  const follow = (event) => {
    const [x, y] = [event.clientX - press.clientX, event.clientY - press.clientY];
    if (!card.matches('.carried')) {
      if (Math.hypot(x, y) < CARRIED) return;
      const { left, top, width } = card.getBoundingClientRect();
      Object.assign(card.style, { left: `${left}px`, top: `${top}px`, width: `${width}px` });
      card.classList.add('carried');
    }
    card.style.transform = `translate(${x}px, ${y}px) rotate(2deg)`;
    const target = findColumn(event);
    for (const column of board.children) column.classList.toggle('target', column === target);
  };
  const drop = async (event) => {
    document.removeEventListener('pointermove', follow);
    if (!card.matches('.carried')) return;
    const state = findColumn(event)?.dataset.state;
    board.querySelector('.target')?.classList.remove('target');
    if (state && state !== card.closest('.column')?.dataset.state) await move(card.dataset.issueCode, state);
    card.classList.remove('carried');
    card.removeAttribute('style');
  };
  document.addEventListener('pointermove', follow);
  document.addEventListener('pointerup', drop, { once: true });
}
