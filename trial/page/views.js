// The page shows one view at a time: "starting", "sign-in" or "main".

const root = document.querySelector('#root');

export function showView(id) {
  for (const view of root.children) view.hidden = view.id !== id;
  root.dataset.view = id;
}

export const isView = (id) => root.dataset.view === id;

export function make(tag, { data = {}, ...properties } = {}, ...children) {
  const element = Object.assign(document.createElement(tag), properties);
  Object.assign(element.dataset, data);
  element.append(...children);
  return element;
}
