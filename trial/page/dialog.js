// The one dialog of a page: it asks for texts, or whether somebody means it.

import { explain } from './program.js';
import { make, makeButton } from './views.js';

const title = make('h1');
const fields = make('div');
const notice = make('p', { role: 'alert' });
const confirm = make('button', { className: 'main' }, '확인');
const cancel = makeButton({ type: 'button', className: 'plain' }, '취소', () => dialog.close());
const form = make('form', {}, title, fields, notice, confirm, cancel);
const dialog = make('dialog', { id: 'dialog' }, form);
document.body.append(dialog);

let act;

// `inputs` are the properties of the input elements, by name; without any it is a question. `onConfirm` gets what was
// typed, by the same names; the dialog stays open until it has succeeded.
export function openDialog(question, inputs, onConfirm) {
  act = onConfirm;
  notice.textContent = '';
  title.textContent = question;
  fields.replaceChildren(...Object.entries(inputs).map(([name, properties]) => make('input', { name, ...properties })));
  dialog.showModal();
  fields.firstChild?.select();
}

// An input for a name, which can't be left out.
export const makeNameInput = (label, value = '') => (
  { placeholder: label, ariaLabel: label, value, pattern: '.*\\S.*', required: true });

form.addEventListener('submit', async (event) => {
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
