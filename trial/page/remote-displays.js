// Which of the other PC's displays or windows the picture shows, and how to see another one.

const SHARE_SCOPE = 0x5213;
const EDGE = 65535; // of all displays together, which is how places are counted

const list = document.querySelector('#displays');

let displays = [];
let shown; // nothing until the other PC has said so

const isShown = ({ displayId, windowId }) => displayId === shown.displayId && windowId === shown.windowId;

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
  const { x, y, width, height } = shown.window ?? displays.find(({ id }) => id === shown.displayId) ?? desktop;
  return {
    x: count(x + right * width - desktop.x, desktop.width),
    y: count(y + down * height - desktop.y, desktop.height),
  };
}

export const areDisplaysKnown = () => Boolean(shown);

function makeButton(choice, send) {
  const button = document.createElement('button');
  button.textContent = choice.label;
  button.ariaPressed = isShown(choice);
  button.addEventListener('click', () => send(SHARE_SCOPE, choice));
  return button;
}

const describeDisplay = ({ id }, index) => ({ scope: 'display', displayId: id, label: `모니터 ${index + 1}` });

// What the other PC says of it: all, or only whether it does as it was asked.
export function takeScope(state, send) {
  if (!state.displays) return;
  ({ displays } = state);
  shown = state;
  const choices = state.choices ?? displays.map(describeDisplay);
  list.replaceChildren(...choices.map((choice) => makeButton(choice, send)));
  list.hidden = choices.length < 2;
}
