// The photos in chats: a small picture, and at a click the original in the desktop's own viewer.

import { ask, explain, onEvent } from './program.js';
import { make } from './views.js';

const opening = new Map(); // by download id, the photo that waits for its original

export const isPhoto = ({ additional }) => Boolean(additional?.thumbnail && additional.fileUrl);

// `source` is where the program has the picture already.
export function makePhoto({ additional }, source) {
  const { thumbnail, fileName, imgW, imgH } = additional;
  const picture = make('img', { alt: fileName });
  if (imgW && imgH) Object.assign(picture, { width: imgW, height: imgH }); // room for it, before it is there
  const photo = make('button', { className: 'photo', title: fileName }, picture, make('progress', { max: 100, hidden: true }));
  photo.addEventListener('click', () => open(photo, additional));
  picture.addEventListener('error', () => showThumbnail(picture, thumbnail), { once: true });
  if (source) picture.src = source;
  else showThumbnail(picture, thumbnail);
  return photo;
}

async function showThumbnail(picture, thumbnail) {
  const { src } = await ask('getThumbnail', { thumbnail });
  if (src) picture.src = src;
}

async function open(photo, { fileUrl: url, fileName }) {
  const { path, downloadId, errorCode } = await ask('getOriginalImage', { url, fileName });
  if (path) show(photo, path);
  else if (errorCode) fail(photo, { errorCode });
  else opening.set(downloadId, photo);
}

async function show(photo, path) {
  const { errorCode } = await ask('openFile', { path });
  if (errorCode) fail(photo, { errorCode });
}

function fail(photo, error) {
  photo.title = explain(error, '사진을 열지 못했습니다.');
}

function onNews(name, listener) {
  onEvent(name, (event) => {
    const photo = opening.get(event.downloadId);
    if (photo) listener(photo, event);
  });
}

function stopWaiting(photo, downloadId) {
  opening.delete(downloadId);
  photo.querySelector('progress').hidden = true;
}

onNews('originalImageProgress', (photo, { percent }) => {
  Object.assign(photo.querySelector('progress'), { hidden: false, value: percent });
});
onNews('originalImageCompleted', (photo, { downloadId, path }) => {
  stopWaiting(photo, downloadId);
  show(photo, path);
});
onNews('originalImageFailed', (photo, { downloadId, errorCode }) => {
  stopWaiting(photo, downloadId);
  fail(photo, { errorCode });
});
