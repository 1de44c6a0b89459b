// Which of the other PC's displays the picture shows, and how to see another one.

const SHARE_SCOPE = 0x5213;
const EDGE = 65535; // of all displays together, which is how places are counted

const list = document.querySelector('#displays');

let displays = [];
let shown; // nothing until the other PC has said so

const isShown = ({ id }) => id === shown.displayId;

function findBounds(boxes) {
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

const count = (place, length) => Math.round(Math.min(Math.max(place / (length - 1), 0), 1) * EDGE);

// The place of a point of the picture, for which `right` and `down` go from 0 to 1.
export function locate(right, down) {
  const desktop = findBounds(displays);
  const { x, y, width, height } = displays.find(isShown) ?? desktop;
  return {
    x: count(x + right * width - desktop.x, desktop.width),
    y: count(y + down * height - desktop.y, desktop.height),
  };
}

export const areDisplaysKnown = () => Boolean(shown);

function makeButton(display, index, send) {
  const button = document.createElement('button');
  button.textContent = `모니터 ${index + 1}`;
  button.ariaPressed = isShown(display);
  button.addEventListener('click', () => send(SHARE_SCOPE, { scope: 'display', displayId: display.id }));
  return button;
}

// What the other PC says of it: all, or only whether it does as it was asked.
export function takeScope(state, send) {
  if (!state.displays) return;
  ({ displays } = state);
  shown = state;
  list.replaceChildren(...displays.map((display, index) => makeButton(display, index, send)));
  list.hidden = displays.length < 2;
}
