// Ctrl+K: to a person, a room or a message from anywhere, by a few letters.

import { walkByArrows } from './arrow-keys.js';
import { goTo } from './places.js';
import { ask } from './program.js';
import { isView, make } from './views.js';

const input = make('input', { type: 'search', placeholder: '사람, 대화, 메시지로 바로 가기', ariaLabel: '바로 가기' });
const hits = make('div', { className: 'lines' });
const palette = make('dialog', { id: 'palette' }, input, hits);
document.body.append(palette);

async function find() {
  const query = input.value;
  const { groups } = await ask('palette.query', { query });
  if (query !== input.value) return; // somebody typed on
  hits.replaceChildren(...groups.flatMap(({ items }) => items).map(({ title, subtitle, navigationTarget }) => (
    make('button', { className: 'line room hit', data: navigationTarget },
      make('span', { className: 'name' }, title),
      make('span', { className: 'role' }, subtitle)))));
}

input.addEventListener('input', find);
input.addEventListener('keydown', (event) => {
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault(); // the field that gets the keyboard back would take it, too
  hits.firstChild?.click();
});
hits.addEventListener('click', ({ target }) => {
  palette.close();
  goTo(target.closest('.line').dataset);
});
walkByArrows(palette);
document.addEventListener('keydown', (event) => {
  if (!event.ctrlKey || event.key !== 'k' || !isView('main')) return;
  event.preventDefault();
  input.value = '';
  hits.replaceChildren();
  palette.showModal();
});
