// How this page talks to the program that shows it: requests out, answers and events in.

let requests = 0;

export const isInsideProgram = () => Boolean(window.WindowsBridge);

// Resolves with the program's answer; rejects with its {errorCode, errorMessage}.
export function ask(action, details = {}) {
  return new Promise((resolve, reject) => {
    requests += 1;
    const id = `page${requests}`;
    const settleWith = (settle) => (value) => {
      delete window[`_${id}Resolve`];
      delete window[`_${id}Reject`];
      settle(value);
    };
    window[`_${id}Resolve`] = settleWith(resolve);
    window[`_${id}Reject`] = settleWith(reject);
    window.WindowsBridge.postMessage(JSON.stringify({ ...details, action, _callbackId: id }));
  });
}

export function onEvent(listener) {
  window.addEventListener('message', ({ data }) => {
    if (data && typeof data === 'object') listener(data);
  });
}
