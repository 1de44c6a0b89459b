// A message that its writer corrects, in its place. Enter keeps what he has written; whatever else ends the writing leaves the
// message as it was.

import { linkify } from './links.js';
import { readQuote, writeContents } from './quotes.js';

export function edit(chat, keep) {
  const words = chat.querySelector('.words');
  const quote = chat.querySelector('.quote');
  const before = words.innerText;
  words.contentEditable = 'plaintext-only';
  words.focus();
  words.onblur = ({ relatedTarget }) => {
    const comesBack = document.activeElement === words || relatedTarget?.closest('.menu'); // from another window, or a menu
    if (comesBack) return;
    words.contentEditable = false;
    words.replaceChildren(...linkify(before));
  };
  words.onkeydown = (event) => {
    if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    event.preventDefault();
    const text = words.innerText.trim();
    if (event.key === 'Enter' && text) keep(writeContents(text, quote && readQuote(quote)));
    words.blur();
  };
}
