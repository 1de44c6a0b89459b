// What goes with the next message: files that were pasted or captured, and the message that it answers. Each stands above
// the field, where one can take it away again.

import { makeQuote } from './quotes.js';
import { formatSize } from './texts.js';
import { sendFile } from './uploads.js';
import { make, makeButton } from './views.js';

const field = document.querySelector('#chat-text');
const list = document.querySelector('#enclosures');
const files = new WeakMap(); // by the element that shows each

function enclose(content) {
  const item = make('li', {}, content, makeButton({ type: 'button', className: 'icon', title: '빼기' }, '✕', () => item.remove()));
  list.append(item);
  field.focus();
  return item;
}

export function encloseFile(name, blob) {
  const { size, type } = blob;
  files.set(enclose(type.startsWith('image/') ? makePicture(name, blob) : makeCard(name, size)), { name, size, blob });
}

function makePicture(alt, blob) {
  const src = URL.createObjectURL(blob);
  return make('img', { alt, src, onload: () => URL.revokeObjectURL(src) });
}

const makeCard = (name, size) => make('div', { className: 'file' },
  make('span', { className: 'file-name' }, name), make('span', { className: 'file-facts' }, formatSize(size)));

export function encloseQuote(message) {
  list.querySelector('.answered')?.remove(); // nobody answers two at once
  enclose(makeQuote(message)).className = 'answered';
}

export function sendEnclosedFiles(channelCode) {
  for (const item of [...list.children].filter((element) => files.has(element))) {
    sendFile(channelCode, files.get(item));
    item.remove();
  }
}
