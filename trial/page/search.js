// People found while one types: by name, department or phone number.

import { flatten, makePersonLine } from './people.js';
import { ask } from './program.js';
import { make } from './views.js';

const PAGE = 50;

const input = document.querySelector('#search');
const results = document.querySelector('#search-results');
const everybody = document.querySelector('#everybody');

const getKeyword = () => input.value.trim();

export function enableSearch() {
  input.disabled = false;
}

export function clearSearch() {
  input.disabled = true;
  input.value = '';
  search();
}

async function search() {
  const keyword = getKeyword();
  results.hidden = !keyword;
  everybody.hidden = Boolean(keyword);
  results.replaceChildren();
  if (keyword) showMore(keyword, 0);
}

async function showMore(keyword, offset) {
  const { users, total, hasMore } = await ask('searchUsers', { keyword, offset, limit: PAGE });
  if (keyword !== getKeyword()) return; // somebody typed on
  if (offset === 0) results.replaceChildren(make('p', { className: 'hint' }, describe(keyword, total)));
  results.querySelector('.more')?.remove();
  results.append(...users.map(flatten).map((person) => makePersonLine(person, { keyword, aside: person.mobile })));
  if (hasMore) {
    const more = make('button', { className: 'line more' }, '더 보기');
    more.addEventListener('click', () => showMore(keyword, offset + PAGE));
    results.append(more);
  }
}

function describe(keyword, total) {
  return total ? `검색 결과 ${total.toLocaleString()}명` : `‘${keyword}’에 맞는 동료가 없습니다.`;
}

input.addEventListener('input', search);
input.addEventListener('keydown', ({ key }) => {
  if (key !== 'Escape') return;
  input.value = '';
  search();
});
document.addEventListener('keydown', (event) => {
  if (!event.ctrlKey || event.key !== 'f' || input.disabled) return;
  event.preventDefault();
  input.select();
});
