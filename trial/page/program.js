// How this page talks to the program that shows it: requests out, answers and events in.

// Answers reach all windows: each page gives its requests names of its own.
const pageName = Math.random().toString(36).slice(2);
let requests = 0;

export const isInsideProgram = () => Boolean(window.WindowsBridge);

// For what the program does without an answer.
export function tell(action, details = {}) {
  window.WindowsBridge.postMessage(JSON.stringify({ ...details, action }));
}

// Resolves with the program's answer; rejects with its {errorCode, errorMessage}.
export function ask(action, details = {}) {
  requests += 1;
  const id = `${pageName}${requests}`;
  const answer = awaitAnswer(id);
  tell(action, { ...details, _callbackId: id });
  return answer;
}

// What the organisation's server answers to this, or the program in its place.
export async function post(path, body = {}) {
  const answer = await ask('apiPost', { path: `/api/comm/${path}`, body });
  if (answer.errorCode) throw answer;
  return answer;
}

// The same about files that were dropped on this page, whose places on the disk only the program knows.
export function askAboutFiles(files, action, details) {
  requests += 1;
  const id = `${pageName}${requests}`;
  const answer = awaitAnswer(id);
  window.chrome.webview.postMessageWithAdditionalObjects(JSON.stringify({ ...details, action, _callbackId: id }), files);
  return answer;
}

// The same for signing in, which the program answers under the action's own name.
export function askByName(action, details = {}) {
  const answer = awaitAnswer(action);
  tell(action, details);
  return answer;
}

function awaitAnswer(name) {
  return new Promise((resolve, reject) => {
    const settleWith = (settle) => (value) => {
      delete window[`_${name}Resolve`];
      delete window[`_${name}Reject`];
      settle(value);
    };
    window[`_${name}Resolve`] = settleWith(resolve);
    window[`_${name}Reject`] = settleWith(reject);
  });
}

// A function for whatever may be wanted often: calls that come while `load` is at work make it run once more. After a
// sign-out, call its `forget()`: the program doesn't answer what was asked before.
export function onceAtATime(load) {
  let running;
  let isOutdated;
  const run = async () => {
    while (isOutdated) {
      isOutdated = false;
      await load();
    }
  };
  const start = () => {
    isOutdated = true;
    running ??= run().finally(start.forget);
    return running;
  };
  start.forget = () => { running = undefined; };
  return start;
}

const NO_ANSWER = -999;

export const isOffline = ({ errorCode }) => errorCode === NO_ANSWER;

// The program's own words where it has some for people. Those for a server that is out of reach aren't, nor is the page
// that something on the way there has answered with.
export function explain(error, otherwise) {
  if (isOffline(error)) return `${otherwise} 서버에 연결할 수 없습니다.`;
  const { errorCode, errorMessage = '' } = error;
  const isAnswer = /^(HTTP \d+:)?\s*[<{]/.test(errorMessage); // HTML or JSON, as it came
  return errorMessage && !isAnswer ? errorMessage : `${otherwise} (${errorCode})`;
}

// The program tells the main window alone when something has caught up with the server, "chatReady" for instance. That
// one tells the others.
const windows = new BroadcastChannel('events');
window.addEventListener('message', ({ data }) => {
  if (String(data?.event).endsWith('Ready')) windows.postMessage(data);
});

export function onEvent(name, listener) {
  const hear = ({ data }) => {
    if (data?.event === name) listener(data);
  };
  window.addEventListener('message', hear);
  windows.addEventListener('message', hear);
}

// What the server tells everybody; `listener(data, command)`.
export function onPush(commands, listener) {
  onEvent('kelPush', ({ command, data }) => {
    if (commands.includes(command)) listener(data, command);
  });
}
