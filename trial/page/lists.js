// Rooms or colleagues, as the tabs say; while one types, what is found: people by name, department or phone number, and
// everything else.

import { findElse } from './everything.js';
import { flatten, makePersonLine } from './people.js';
import { ask } from './program.js';
import { make } from './views.js';

const FEW = 5; // at first, for there is more than people
const PAGE = 50;

const input = document.querySelector('#search');
const results = document.querySelector('#search-results');
const people = document.querySelector('#found-people');
const tabs = document.querySelectorAll('#lists nav [data-list]');

let chosenList = 'rooms';

const getKeyword = () => input.value.trim();

export function showList(id) {
  chosenList = id;
  input.value = '';
  search();
}

export function enableSearch() {
  input.disabled = false;
}

export function clearSearch() {
  input.disabled = true;
  showList('rooms');
}

function search() {
  const keyword = getKeyword();
  results.hidden = !keyword;
  people.replaceChildren();
  findElse(keyword);
  for (const tab of tabs) {
    const isShown = !keyword && tab.dataset.list === chosenList;
    tab.setAttribute('aria-selected', isShown);
    document.getElementById(tab.dataset.list).hidden = !isShown;
  }
  if (keyword) showMore(keyword, 0);
}

async function showMore(keyword, offset) {
  const { users, total, hasMore } = await ask('searchUsers', { keyword, offset, limit: offset ? PAGE : FEW });
  if (keyword !== getKeyword()) return; // somebody typed on
  if (offset === 0) people.replaceChildren(make('p', { className: 'hint' }, describe(keyword, total)));
  people.querySelector('.more')?.remove();
  people.append(...users.map(flatten).map((person) => makePersonLine(person, { keyword, aside: person.mobile })));
  if (hasMore) {
    const more = make('button', { className: 'line more' }, '더 보기');
    more.addEventListener('click', () => showMore(keyword, offset + users.length));
    people.append(more);
  }
}

function describe(keyword, total) {
  return total ? `검색 결과 ${total.toLocaleString()}명` : `‘${keyword}’에 맞는 동료가 없습니다.`;
}

input.addEventListener('input', search);
input.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') showList(chosenList);
});
for (const tab of tabs) tab.addEventListener('click', () => showList(tab.dataset.list));
document.addEventListener('keydown', (event) => {
  if (!event.ctrlKey || event.key !== 'f' || input.disabled) return;
  event.preventDefault();
  input.select();
});
