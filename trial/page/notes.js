// The notes of whoever is signed in. They lie in this machine's storage, which all windows share.

import { getMyId } from './session.js';

const COLORS = ['#fff3b8', '#d9f2d0', '#d5e8fb', '#fbdcdc'];

const place = () => `notes.${getMyId()}`;

export const loadNotes = () => JSON.parse(localStorage.getItem(place()) ?? '[]');
const keepNotes = (notes) => localStorage.setItem(place(), JSON.stringify(notes));

export function addNote() {
  const notes = loadNotes();
  const note = { id: Date.now(), text: '', color: COLORS[notes.length % COLORS.length] };
  keepNotes([note, ...notes]);
  return note;
}

export function writeNote(id, text) {
  keepNotes(loadNotes().map((note) => (note.id === id ? { ...note, text } : note)));
}

// Calls now, and when another window has changed them.
export function followNotes(show) {
  window.addEventListener('storage', ({ key }) => { if (key === place()) show(loadNotes()); });
  show(loadNotes());
}
