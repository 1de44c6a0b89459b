// Messages and notes are HTML: a paragraph for each line that somebody has typed. Others write what they like: only the text
// of it is shown.

import { make } from './views.js';

export const toHtml = (text) => text.split('\n').map((line) => make('p', {}, line).outerHTML).join('');

export const toText = (html) => getText(parse(html));

export const getText = (element) => element.textContent.trim();

// Nothing of this document runs, loads or shows. Its lines end as they do on the screen.
export function parse(html) {
  const lines = html.replace(/<br[^>]*>|<\/(p|div|li)>/gi, '$&\n');
  return new DOMParser().parseFromString(lines, 'text/html').body;
}
