// Web addresses in what people write.

import { make } from './views.js';

// One ends before the punctuation of the sentence around it.
const ADDRESS = /(?:https?:\/\/|www\.)\S*[^\s.,:;!?'"’”)\]>]/gi;

// The text's parts, its addresses as links.
export function linkify(text) {
  const parts = [];
  let end = 0;
  for (const { 0: address, index } of text.matchAll(ADDRESS)) {
    const href = /^www/i.test(address) ? `https://${address}` : address;
    parts.push(text.slice(end, index), make('a', { href, target: '_blank' }, address));
    end = index + address.length;
  }
  return [...parts, text.slice(end)];
}
