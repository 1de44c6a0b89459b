// The page shows one view at a time: "starting", "sign-in" or "main".

const root = document.querySelector('#root');
const details = document.querySelector('#details');

// What was open above the one before goes with it.
export function showView(id) {
  for (const dialog of document.querySelectorAll('dialog[open]')) dialog.close();
  showOnly(root, id);
  root.dataset.view = id;
}

// Beside the lists of the main view: "greeting", "profile", "message", "room", "projects" or "new-room".
export function showPane(id) {
  showOnly(details, id);
  details.dataset.pane = id;
}

function showOnly(parent, id) {
  for (const child of parent.children) child.hidden = child.id !== id;
}

export const isView = (id) => root.dataset.view === id;

const answers = new WeakMap();

// False when the list shows this answer already: one that is filled anew loses the focus and the selection.
export function isNews(list, answer) {
  const text = JSON.stringify(answer);
  if (answers.get(list) === text) return false;
  answers.set(list, text);
  return true;
}

// Shows this answer's lines once nobody presses on one: what goes between press and release gets no click. False when
// something else is to be shown by then.
export async function fillList(list, makeLines) {
  const answer = answers.get(list);
  while (list.matches(':active')) await new Promise((resolve) => { setTimeout(resolve, 50); });
  if (answers.get(list) !== answer) return false;
  list.replaceChildren(...makeLines());
  return true;
}

export function clearList(list) {
  answers.delete(list);
  list.replaceChildren();
}

export function showCount(badge, count) {
  badge.textContent = count;
  badge.hidden = !count;
}

export function make(tag, { data = {}, ...properties } = {}, ...children) {
  const element = Object.assign(document.createElement(tag), properties);
  Object.assign(element.dataset, data);
  element.append(...children);
  return element;
}

export function makeButton(properties, text, act) {
  const button = make('button', properties, text);
  button.addEventListener('click', act);
  return button;
}
