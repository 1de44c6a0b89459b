// Menus that open where one has clicked. A click closes them, in one or beside it, and so does Escape.

import { make, makeButton } from './views.js';

// Returns the function that opens it at a place of the window, with these buttons or whatever holds some.
export function makeMenu(id) {
  const menu = make('dialog', { id, className: 'menu' });
  const close = () => menu.close();
  menu.addEventListener('click', close);
  menu.addEventListener('contextmenu', close);
  document.addEventListener('roomchange', close);
  document.body.append(menu);
  return ({ x, y }, ...contents) => {
    menu.replaceChildren(...contents);
    menu.showModal();
    menu.style.left = `${Math.min(x, innerWidth - menu.offsetWidth - 8)}px`;
    menu.style.top = `${Math.min(y, innerHeight - menu.offsetHeight - 8)}px`;
  };
}

// `act` finds the keyboard where it was before: the menu has given it back.
export const makeMenuItem = (properties, text, act) => makeButton(properties, text, ({ target }) => {
  target.closest('dialog').close();
  act();
});
