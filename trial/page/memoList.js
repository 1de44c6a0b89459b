// The notes of the user: a click pins one to the desktop.

import { addNote, followNotes, loadNotes } from './notes.js';
import { tell } from './program.js';
import { make } from './views.js';

const list = document.querySelector('#notes');

function show(notes) {
  list.replaceChildren(...notes.map(({ id, text, color }) => {
    const line = make('button', { className: 'line', data: { noteId: id } }, text || '새 메모');
    line.style.setProperty('--note', color);
    return line;
  }));
}

const pin = (id) => tell('openWindow', { type: 'postit', id: Number(id) });

// The program calls this when the page is there.
window.initPage = () => followNotes(show);

list.addEventListener('click', ({ target }) => {
  const line = target.closest('.line');
  if (line) pin(line.dataset.noteId);
});
document.querySelector('#add-note').addEventListener('click', () => {
  pin(addNote().id);
  show(loadNotes());
});
