// One note on the desktop.

import './field-menu.js';
import { addNote, followNotes, writeNote } from './notes.js';
import { tell } from './program.js';

const text = document.querySelector('#note-text');
const grip = document.querySelector('#size-grip');

// The program calls this when the page is there.
window.initPage = ({ id }) => {
  followNotes((notes) => {
    const note = notes.find((other) => other.id === id);
    if (!note) return;
    document.body.style.setProperty('--note', note.color);
    if (text.value !== note.text) text.value = note.text;
  });
  text.addEventListener('input', () => writeNote(id, text.value));
  text.focus();
};

// The program calls this when the note was dropped on the main window. What was written is kept already.
window._qzRequestClose = () => tell('closeWindow');

document.querySelector('header').addEventListener('mousedown', ({ button, target }) => {
  if (button === 0 && !target.closest('button')) tell('windowDrag');
});
document.querySelector('#close-note').addEventListener('click', window._qzRequestClose);
document.querySelector('#add-note').addEventListener('click', () => tell('openWindow', { type: 'postit', id: addNote().id }));

grip.addEventListener('pointerdown', (press) => {
  const { innerWidth, innerHeight } = window;
  grip.setPointerCapture(press.pointerId);
  grip.onpointermove = ({ screenX, screenY }) => tell('windowResize', {
    width: innerWidth + screenX - press.screenX,
    height: innerHeight + screenY - press.screenY,
  });
});
grip.addEventListener('lostpointercapture', () => { grip.onpointermove = null; });
