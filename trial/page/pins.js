// The messages at the top of the open room: those that everybody sees, and one's own.

import { readContents } from './quotes.js';
import { make } from './views.js';

const list = document.querySelector('#pins');

export function showPins({ pinnedMessages = [], localPins = [] } = {}) {
  list.replaceChildren(...pinnedMessages.map((pin) => makePin(pin, 'all')), ...localPins.map((pin) => makePin(pin, 'me')));
}

// `scope`: for "all", or for "me" alone.
export const isPinned = (chatCode, scope) => (
  list.querySelector(`[data-scope=${scope}][data-chat-code="${CSS.escape(chatCode)}"]`) !== null
);

function makePin({ chatCode, contents }, scope) {
  const title = scope === 'me' ? '나에게만 고정된 메시지' : '고정된 메시지';
  return make('li', {}, make('button', { title, data: { chatCode, scope } }, readContents(contents).text));
}
