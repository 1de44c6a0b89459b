// The window has no caption of its own: this strip is it. The program moves, resizes and maximises the window where the
// strip says the mouse is. The page names the buttons in the strip's "data-buttons".

import { isInsideProgram, tell } from './program.js';
import { make } from './views.js';

const CLOSE = { title: '닫기', line: 'M.5 .5l9 9M9.5 .5l-9 9' };
const BUTTONS = {
  windowMinimize: { title: '최소화', line: 'M0 5.5h10' },
  windowToggleMaximize: { title: '최대화', line: 'M.5 .5h9v9h-9z' },
  closeWindow: CLOSE,
  closeApp: CLOSE,
};

const caption = document.querySelector('#caption');

for (const action of caption.dataset.buttons.split(' ')) {
  const { title, line } = BUTTONS[action];
  const button = make('button', { title, data: { action } });
  button.innerHTML = `<svg viewBox="0 0 10 10"><path d="${line}" /></svg>`;
  caption.append(button);
}

function tellWhere(action, { clientX, clientY }) {
  tell(action, { x: Math.round(clientX), y: Math.round(clientY) });
}

function onPress(event) {
  event.preventDefault(); // whoever writes goes on writing when the window is back
  if (event.button !== 0 || event.target.closest('button')) return;
  if (event.detail === 2) tell('windowToggleMaximize', { y: Math.round(event.clientY) });
  else tellWhere('mousedown', event);
}

if (isInsideProgram()) {
  tell('setCaptionHeight', { height: caption.offsetHeight });
  caption.addEventListener('mousemove', (event) => tellWhere('mousemove', event));
  caption.addEventListener('mouseleave', (event) => tellWhere('mousemove', event));
  caption.addEventListener('mousedown', onPress);
  caption.addEventListener('click', (event) => {
    const button = event.target.closest('button');
    if (button) tellWhere(button.dataset.action, event);
  });
}
