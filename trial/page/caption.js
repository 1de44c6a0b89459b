// The window has no caption of its own: this strip is it. The program moves, resizes and maximises the window where the
// strip says the mouse is.

import { isInsideProgram, tell } from './program.js';

const caption = document.querySelector('#caption');

function tellWhere(action, { clientX, clientY }) {
  tell(action, { x: Math.round(clientX), y: Math.round(clientY) });
}

function onPress(event) {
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
