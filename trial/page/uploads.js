// Files on their way into rooms. Each has a row above the composer until its chat is sent.

import { handOver } from './handover.js';
import { ask, explain, onEvent, tell } from './program.js';
import { getOpenRoom } from './room.js';
import { formatSize } from './texts.js';
import { make, makeButton } from './views.js';

const LARGE = 20 * 1024 * 1024; // from here on a file goes in chunks: it can pause, and goes on where it stopped
const PAUSE = 1000; // ms, before a broken upload goes on
const LINE_LOST = -1;
const IMAGE = 2; // "chatType"
const FILE = 8;

const list = document.querySelector('#uploads');
const uploads = new Map(); // by the program's code for each

// A file has a name, a size, and either a path on the disk or a blob.
export function sendFile(channelCode, file) {
  const upload = { ...file, channelCode, abort: new AbortController() };
  upload.row = makeRow(upload);
  list.append(upload.row);
  showRows();
  begin(upload);
}

function makeRow(upload) {
  const pause = make('button', { type: 'button', className: 'pause', onclick: () => togglePause(upload) }, '잠시 멈춤');
  pause.hidden = !isLarge(upload);
  return make('li', { data: { channelCode: upload.channelCode } },
    make('span', { className: 'file-name' }, upload.name), make('span', { className: 'file-facts' }, formatSize(upload.size)),
    make('progress', { max: 100, value: 0 }), pause,
    make('button', { type: 'button', className: 'cancel', onclick: () => cancel(upload) }, '취소'));
}

const isLarge = ({ path, size }) => Boolean(path) && size >= LARGE;

function showProgress({ row }, percent) {
  const progress = row.querySelector('progress');
  progress.hidden = false;
  progress.value = percent;
}

function showProblem({ row }, problem) {
  row.querySelector('.file-facts').textContent = problem;
  for (const part of row.querySelectorAll('progress, .pause')) part.hidden = true;
}

// A pasted picture may be nowhere else.
function fail(upload, problem) {
  showProblem(upload, problem);
  const again = makeButton({ type: 'button', className: 'again' }, '다시 보내기', () => {
    upload.row.remove();
    sendFile(upload.channelCode, upload);
  });
  upload.row.querySelector('.cancel').before(again);
}

async function begin(upload) {
  const { name: fileName, path, blob, abort: { signal } } = upload;
  try {
    if (isLarge(upload)) {
      upload.code ??= `${Date.now()}-${Math.random()}`;
      uploads.set(upload.code, upload);
      await ask('uploadFileChunked', { filePath: path, fileName, fileCode: upload.code });
    } else {
      const onProgress = (percent) => showProgress(upload, percent / 2);
      const nativeTempId = path ?? await handOver(blob, { fileName, onProgress, signal });
      const { sessionId } = await ask('uploadFile', { nativeTempId, fileName, context: 'chat' });
      upload.code = sessionId;
      uploads.set(sessionId, upload);
    }
  } catch (error) {
    fail(upload, explain(error, '보내지 못했습니다.'));
  }
}

function togglePause(upload) {
  upload.isPaused = !upload.isPaused;
  tell(upload.isPaused ? 'pauseUpload' : 'resumeUpload', { fileCode: upload.code });
  upload.row.querySelector('.pause').textContent = upload.isPaused ? '계속' : '잠시 멈춤';
}

function cancel(upload) {
  upload.abort.abort();
  if (uploads.delete(upload.code)) tell('cancelUpload', { fileCode: upload.code });
  upload.row.remove();
}

// The program tells all windows; this one knows its own.
function onUploadEvent(name, listener) {
  onEvent(name, (event) => {
    const upload = uploads.get(event.sessionId);
    if (upload) listener(upload, event);
  });
}

onUploadEvent('fileUploadProgress', (upload, { percent }) => {
  showProgress(upload, upload.path ? percent : 50 + percent / 2);
});

onUploadEvent('fileUploadFailed', (upload, { errorCode, error }) => {
  uploads.delete(upload.code);
  if (errorCode === LINE_LOST) {
    showProblem(upload, error);
    setTimeout(() => upload.abort.signal.aborted || begin(upload), PAUSE);
  } else {
    fail(upload, error);
  }
});

onUploadEvent('fileUploadCompleted', async (upload, { result: { localPath, ...additional } }) => {
  uploads.delete(upload.code);
  const { channelCode, name: contents } = upload;
  try {
    await ask('sendChat', { channelCode, contents, chatType: additional.thumbnail ? IMAGE : FILE, localPath, additional });
    upload.row.remove();
  } catch (error) {
    fail(upload, explain(error, '보내지 못했습니다.'));
  }
});

// They belong to who was signed in.
export function forgetUploads() {
  for (const button of list.querySelectorAll('.cancel')) button.click();
}

function showRows() {
  for (const row of list.children) row.hidden = row.dataset.channelCode !== getOpenRoom();
}

document.addEventListener('roomchange', showRows);
