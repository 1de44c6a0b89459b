// A message that answers another one begins with a copy of it, in a block of HTML that the program knows as well. All other
// messages are plain text.

import { linkify } from './links.js';
import { make } from './views.js';

const BEGIN = '<div data-quote-id=';

export const answerTo = ({ chatCode, userId, text }, answer) => (
  make('div', { data: { quoteId: chatCode, quoteUser: userId } }, make('div', {}, text), make('div')).outerHTML
    + make('div', {}, answer).innerHTML);

const parse = (html) => new DOMParser().parseFromString(html, 'text/html').body;

// What somebody has written, and what he answers, if anything.
export function readContents(contents = '') {
  const block = contents.startsWith(BEGIN) && parse(contents).firstElementChild;
  if (!block) return { text: contents }; // also when somebody has written no more than the beginning of one
  const { parentElement: body, dataset: { quoteId: chatCode, quoteUser: userId } } = block;
  block.remove();
  return { text: body.textContent, quote: { chatCode, userId, text: block.textContent } };
}

// The same as it looks.
export function showContents(contents) {
  const { text, quote } = readContents(contents);
  return [...(quote ? [makeQuote(quote)] : []), make('span', { className: 'words' }, ...linkify(text))];
}

export const makeQuote = ({ chatCode, userId, text }) => (
  make('button', { type: 'button', className: 'quote', title: '원래 메시지 보기', data: { quotedCode: chatCode, userId } }, text));

export const readQuote = ({ dataset: { quotedCode: chatCode, userId }, textContent: text }) => ({ chatCode, userId, text });
