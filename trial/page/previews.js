// What the first link of a chat leads to: title, description and picture of the page there. The program fetches them,
// since pages can't read other sites.

import { onEvent, tell } from './program.js';
import { make } from './views.js';

const pending = new Map(); // by request tag, who waits for the answer
const previews = new Map(); // by address, its promise

onEvent('httpResponse', (answer) => {
  pending.get(answer.requestTag)?.(answer);
  pending.delete(answer.requestTag);
});

function fetchExternal(url) {
  const requestTag = `preview${pending.size}${Math.random()}`;
  tell('fetchExternal', { url, requestTag });
  return new Promise((resolve) => { pending.set(requestTag, resolve); });
}

async function fetchPreview(address) {
  const { statusCode, data } = await fetchExternal(address);
  if (statusCode !== 200) return null;
  const page = new DOMParser().parseFromString(data, 'text/html');
  const read = (name) => page.querySelector(`meta[property="og:${name}"]`)?.content ?? '';
  const title = read('title') || page.title;
  const picture = read('image') && await fetchExternal(new URL(read('image'), address).href);
  const source = picture?.encoding === 'base64' ? `data:${picture.headers['content-type']};base64,${picture.data}` : '';
  return title && { title, description: read('description'), source };
}

// Adds it to the chat's text when it is there.
export async function addPreview(text) {
  const address = text.querySelector('.words a')?.href;
  if (!address) return;
  if (!previews.has(address)) previews.set(address, fetchPreview(address));
  const preview = await previews.get(address);
  if (!preview) return;
  const { title, description, source } = preview;
  text.append(make('a', { className: 'preview', href: address, target: '_blank' },
    ...source ? [make('img', { src: source, alt: '' })] : [], make('strong', {}, title), make('span', {}, description)));
}
