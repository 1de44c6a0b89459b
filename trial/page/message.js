// A new note, in a window of its own.

import './field-menu.js';
import { toHtml } from './html.js';
import { flatten, makeAvatar, makePersonLine } from './people.js';
import { ask, explain, tell } from './program.js';
import { make } from './views.js';

const form = document.querySelector('#message-composer');
const search = document.querySelector('#receiver-search');
const found = document.querySelector('#found-receivers');
const title = document.querySelector('#message-title');
const text = document.querySelector('#message-text');
const notice = document.querySelector('#message-error');
const button = document.querySelector('#send-message');

const receivers = new Map(); // user ids, and how each stands in the form

// The program calls this when the page is there.
window.initPage = ({ receivers: people = [] }) => {
  people.forEach(addReceiver);
  (people.length ? title : search).focus();
};

function addReceiver(person) {
  search.value = '';
  found.hidden = true;
  if (receivers.has(person.userId)) return;
  const chip = make('button', { type: 'button', className: 'chip', title: '빼기', data: { userId: person.userId } },
    makeAvatar(person), person.userName);
  chip.addEventListener('click', () => {
    receivers.delete(person.userId);
    chip.remove();
  });
  receivers.set(person.userId, chip);
  search.before(chip);
}

async function findReceivers() {
  const keyword = search.value.trim();
  const { users } = keyword ? await ask('searchUsers', { keyword, offset: 0, limit: 8 }) : { users: [] };
  if (keyword !== search.value.trim()) return; // somebody typed on
  found.hidden = !users.length;
  found.replaceChildren(...users.map(flatten).map((person) => {
    const line = makePersonLine(person, { keyword });
    line.type = 'button';
    line.addEventListener('click', () => addReceiver(person));
    return line;
  }));
}

// A click on somebody there comes first.
function closeList({ relatedTarget }) {
  if (!found.contains(relatedTarget)) found.hidden = true;
}

function onKey(event) {
  if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
  event.preventDefault(); // Enter would send the note
  if (event.key === 'Enter' && !found.hidden) found.firstChild.click();
  found.hidden = true;
}

async function send(event) {
  event.preventDefault();
  if (!receivers.size) {
    notice.textContent = '받는 사람을 골라 주세요.';
    return;
  }
  button.disabled = true;
  notice.textContent = '';
  const list = [...receivers.keys()].map((key) => ({ key, readDate: 0 }));
  try {
    await ask('sendMessage', { title: title.value.trim(), contents: toHtml(text.value.trim()), receivers: [{ list }] });
    tell('closeWindow');
  } catch (error) {
    notice.textContent = explain(error, '보내지 못했습니다.');
    button.disabled = false;
  }
}

search.addEventListener('input', findReceivers);
search.addEventListener('keydown', onKey);
search.addEventListener('blur', closeList);
form.addEventListener('submit', send);
