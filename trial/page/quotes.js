// What a message says. One that answers another begins with a copy of it, in a block that the program knows as well.

import { getText, parse, toHtml } from './html.js';
import { linkify } from './links.js';
import { make } from './views.js';

// Older messages are plain text, where "a<b" and "R&D" mean what they say.
const MARKUP = /<\/[a-z]\w*>|<br *\/?>|&(#\d+|[a-z]+);/i;

export const writeContents = (text, quote) => (quote ? makeQuoteBlock(quote).outerHTML : '') + toHtml(text);

const makeQuoteBlock = ({ chatCode, userId, text }) => (
  make('div', { data: { quoteId: chatCode, quoteUser: userId } }, make('div', {}, text), make('div')));

// What somebody has written, and what he answers, if anything.
export function readContents(contents = '') {
  if (!MARKUP.test(contents)) return { text: contents };
  const body = parse(contents);
  const block = body.querySelector('[data-quote-id]');
  if (!block) return { text: getText(body) };
  const { quoteId: chatCode, quoteUser: userId } = block.dataset;
  block.remove();
  return { text: getText(body), quote: { chatCode, userId, text: getText(block) } };
}

// The same as it looks.
export function showContents(contents) {
  const { text, quote } = readContents(contents);
  return [...(quote ? [makeQuote(quote)] : []), make('span', { className: 'words' }, ...linkify(text))];
}

export const makeQuote = ({ chatCode, userId, text }) => (
  make('button', { type: 'button', className: 'quote', title: '원래 메시지 보기', data: { quotedCode: chatCode, userId } }, text));

export const readQuote = ({ dataset: { quotedCode: chatCode, userId }, textContent: text }) => ({ chatCode, userId, text });
