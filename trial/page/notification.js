// The cards in the corner of the screen: one for each room with news. The program shows nothing of this page but what
// it says is a card.

import { makeAvatar } from './people.js';
import { tell } from './program.js';
import { make } from './views.js';

const MOST = 4;
const TIME_TO_READ = 8000; // ms

const list = document.querySelector('#cards');

const findCard = (id) => [...list.children].find((card) => card.dataset.id === id);

// In pixels of the screen.
function showRegions() {
  const rects = [...list.children].map((card) => {
    const { left, top, right, bottom } = card.getBoundingClientRect();
    const [x, y, farX, farY] = [left, top, right, bottom].map((length) => Math.round(length * devicePixelRatio));
    return { left: x, top: y, right: farX, bottom: farY };
  });
  tell('setVisibleRegions', { rects });
}

function removeCard(card) {
  card?.remove();
  showRegions();
}

function makeCard({ type, id, userId, title, text }) {
  const card = make('button', { className: 'line', data: { id } },
    makeAvatar({ userId, userName: title }),
    make('span', { className: 'name' }, title),
    make('span', { className: 'role' }, text));
  card.addEventListener('click', () => {
    tell('notificationClicked', { type, id });
    removeCard(card);
  });
  setTimeout(removeCard, TIME_TO_READ, card);
  return card;
}

// The program calls this with what the main page asked it to show.
window.showNotification = (news) => {
  list.dataset.position = news.position;
  findCard(news.id)?.remove();
  if (news.state !== 'cleared') list.append(makeCard(news));
  if (list.children.length > MOST) list.firstElementChild.remove();
  showRegions();
};

window.addEventListener('resize', showRegions);
