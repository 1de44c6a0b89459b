// The files in chats: each has a card that saves it, tells how far that is, and opens it. The program's events tell all
// windows, so that each shows the same.

import { ask, explain, onEvent, tell } from './program.js';
import { formatSize } from './texts.js';
import { make } from './views.js';

const PAUSE = 1000; // ms, before a broken download goes on

const files = new Map(); // by file id: { state, percent, path, problem }
const getFile = (fileId) => files.get(fileId) ?? { state: 'away' };

const ACTIONS = {
  away: { 받기: download },
  running: { '잠시 멈춤': pause, 취소: cancel },
  paused: { 계속: resume, 취소: cancel },
  saved: { 열기: open, '폴더 보기': showFolder },
};

// They belong to who was signed in.
export const forgetFiles = () => files.clear();

export const isFile = ({ additional }) => Boolean(additional?.fileId);

export function makeFileCard({ channelCode, chatCode, additional }) {
  const { fileId, fileName, fileSize, fileUrl: url } = additional;
  const request = { fileId, fileName, url, channelCode, chatCode };
  const card = make('div', { className: 'file', data: { fileId, size: formatSize(fileSize) } },
    make('span', { className: 'file-name' }, fileName), make('span', { className: 'file-facts' }),
    make('progress', { max: 100 }), make('div', { className: 'file-actions' }));
  card.addEventListener('click', ({ target }) => ACTIONS[getFile(fileId).state][target.textContent]?.(request));
  show(card);
  if (!files.has(fileId)) findSavedCopy(request);
  return card;
}

function show(card) {
  const { state, percent, problem } = getFile(card.dataset.fileId);
  card.dataset.state = state;
  const progress = card.querySelector('progress');
  progress.hidden = percent === undefined;
  progress.value = percent ?? 0;
  card.querySelector('.file-facts').textContent = problem ?? card.dataset.size;
  const actions = Object.keys(ACTIONS[state]).map((name) => make('button', {}, name));
  card.querySelector('.file-actions').replaceChildren(...actions);
}

function note(fileId, file) {
  files.set(fileId, file);
  for (const card of document.querySelectorAll(`.file[data-file-id="${CSS.escape(fileId)}"]`)) show(card);
}

async function findSavedCopy(request) {
  const { exists, path } = await ask('checkFileExists', request);
  if (exists && !files.has(request.fileId)) note(request.fileId, { state: 'saved', path });
}

// Goes on by itself when the connection has broken. What the server refuses, it would refuse again.
async function download(request) {
  try {
    const { path } = await ask('downloadFile', request);
    note(request.fileId, { state: 'saved', path });
  } catch (error) {
    const isBroken = /(전송|수신) 실패/.test(error.errorMessage);
    note(request.fileId, { state: 'away', problem: explain(error, '받지 못했습니다.') });
    if (isBroken) setTimeout(download, PAUSE, request);
  }
}

function pause({ fileId }) {
  tell('pauseDownload', { fileCode: fileId });
  note(fileId, { ...getFile(fileId), state: 'paused' });
}

function resume({ fileId }) {
  tell('resumeDownload', { fileCode: fileId });
  note(fileId, { ...getFile(fileId), state: 'running' });
}

function cancel({ fileId }) {
  tell('cancelDownload', { fileCode: fileId });
}

function open(request) {
  showSaved('openFile', request);
}

function showFolder(request) {
  showSaved('openFileLocation', request);
}

async function showSaved(action, request) {
  const { path } = getFile(request.fileId);
  const { errorCode } = await ask(action, { ...request, path });
  if (errorCode) note(request.fileId, { state: 'away', problem: '파일이 없습니다. 다시 받아 주세요.' });
}

onEvent('fileDownloadStarted', ({ sessionId }) => note(sessionId, { state: 'running', percent: 0 }));
onEvent('fileDownloadProgress', ({ sessionId, percent }) => note(sessionId, { ...getFile(sessionId), percent }));
onEvent('fileDownloadCompleted', ({ sessionId, path }) => note(sessionId, { state: 'saved', path }));
onEvent('fileDownloadFailed', ({ sessionId, error }) => note(sessionId, { state: 'away', problem: error }));
