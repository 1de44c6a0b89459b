// The one dialog of the page, which asks for texts.

import { explain } from './program.js';
import { make } from './views.js';

const dialog = document.querySelector('#dialog');
const form = dialog.querySelector('form');
const fields = form.querySelector('div');
const notice = form.querySelector('p');
const confirm = form.querySelector('.main');

let act;

// `inputs` are the properties of the input elements, by name. `onConfirm` gets what was typed, by the same names; the
// dialog stays open until it has succeeded.
export function openDialog(title, inputs, onConfirm) {
  act = onConfirm;
  notice.textContent = '';
  form.querySelector('h1').textContent = title;
  fields.replaceChildren(...Object.entries(inputs).map(([name, properties]) => make('input', { name, ...properties })));
  dialog.showModal();
  fields.firstChild.select();
}

// An input for a name, which can't be left out.
export const makeNameInput = (label, value = '') => (
  { placeholder: label, ariaLabel: label, value, pattern: '.*\\S.*', required: true });

form.addEventListener('submit', async (event) => {
  if (event.submitter !== confirm) return; // cancelled
  event.preventDefault();
  confirm.disabled = true;
  try {
    await act(Object.fromEntries(new FormData(form)));
    dialog.close();
  } catch (error) {
    notice.textContent = explain(error, '요청을 처리하지 못했습니다.');
  }
  confirm.disabled = false;
});
