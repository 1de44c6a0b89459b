// What somebody does to the picture of another PC happens there.
//
// Letters travel as text, as this PC's keyboard and input method make them, all other keys as the numbers of USB keyboards.

import { areDisplaysKnown, locate } from './remote-displays.js';

const INPUT = 0x5220;
const CLIPBOARD = 0x5221;
const BUTTONS = [0, 2, 1, 3, 4]; // there the right one comes before the middle one

const numberFrom = (first, names) => names.map((name, index) => [name, first + index]);
const KEYS = new Map([
  ...numberFrom(0x04, [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `Key${letter}`)),
  ...numberFrom(0x1e, [...'1234567890'].map((digit) => `Digit${digit}`)),
  ...numberFrom(0x28, ['Enter', 'Escape', 'Backspace', 'Tab', 'Space', 'Minus', 'Equal', 'BracketLeft', 'BracketRight', 'Backslash']),
  ...numberFrom(0x33, ['Semicolon', 'Quote', 'Backquote', 'Comma', 'Period', 'Slash', 'CapsLock']),
  ...numberFrom(0x3a, Array.from({ length: 12 }, (_, index) => `F${index + 1}`)),
  ...numberFrom(0x46, ['PrintScreen', 'ScrollLock', 'Pause', 'Insert', 'Home', 'PageUp', 'Delete', 'End', 'PageDown',
    'ArrowRight', 'ArrowLeft', 'ArrowDown', 'ArrowUp', 'NumLock', 'NumpadDivide', 'NumpadMultiply', 'NumpadSubtract',
    'NumpadAdd', 'NumpadEnter']),
  ...numberFrom(0x59, [...'1234567890'].map((digit) => `Numpad${digit}`)),
  ...numberFrom(0x63, ['NumpadDecimal', 'IntlBackslash', 'ContextMenu']),
  ...numberFrom(0xe0, ['ControlLeft', 'ShiftLeft', 'AltLeft', 'MetaLeft', 'ControlRight', 'ShiftRight', 'AltRight', 'MetaRight']),
]);

const picture = document.querySelector('canvas');
const field = document.querySelector('#text'); // has the focus, and takes what is written

const held = new Map(); // the events that let go of what is down
let sharedText; // that both clipboards have
let send = () => false; // until there is somebody to hear it

const act = (event) => send(INPUT, { events: [event] });

// A key or button. One that is let go of while there is no line stays in mind.
function press(event) {
  const name = `${event.t} ${event.hid ?? event.btn}`;
  if (event.down) held.set(name, { ...event, down: false });
  if (act(event) && !event.down) held.delete(name);
}

export const letGo = () => held.forEach(press);

// Around the picture there may be free space on two sides.
function place({ offsetX, offsetY }) {
  const scale = Math.min(picture.clientWidth / picture.width, picture.clientHeight / picture.height);
  const [width, height] = [picture.width * scale, picture.height * scale];
  return locate(
    (offsetX - (picture.clientWidth - width) / 2) / width,
    (offsetY - (picture.clientHeight - height) / 2) / height,
  );
}

function onPicture(name, describe, apply = act) {
  picture.addEventListener(name, (event) => {
    event.preventDefault();
    if (areDisplaysKnown()) apply({ ...describe(event), ...place(event) });
  });
}

const isLetter = ({ key, ctrlKey, altKey, metaKey }) => key.length === 1 && !ctrlKey && !altKey && !metaKey;

function sendText() {
  if (field.value) act({ t: 'text', text: field.value });
  field.value = '';
}

async function shareClipboard() {
  if (!document.hasFocus()) return; // then nobody may read it
  const text = await navigator.clipboard.readText();
  if (text && text !== sharedText && send(CLIPBOARD, { kind: 'text', data: text })) sharedText = text;
}

export async function takeClipboard({ kind, data }) {
  if (kind !== 'text') return;
  sharedText = data;
  await navigator.clipboard.writeText(data);
}

export function takeControl(sendFrame) {
  send = sendFrame;
  field.focus();
  shareClipboard();
}

onPicture('mousemove', () => ({ t: 'mm' }));
onPicture('mousedown', ({ button }) => ({ t: 'mb', btn: BUTTONS[button], down: true }), press);
onPicture('mouseup', ({ button }) => ({ t: 'mb', btn: BUTTONS[button], down: false }), press);
onPicture('wheel', ({ wheelDeltaX, wheelDeltaY }) => ({ t: 'mw', dx: -wheelDeltaX, dy: wheelDeltaY }));
picture.addEventListener('contextmenu', (event) => event.preventDefault());
picture.addEventListener('pointerdown', ({ pointerId }) => {
  picture.setPointerCapture(pointerId); // it may be let go of elsewhere
  field.focus();
});

field.addEventListener('keydown', (event) => {
  const hid = KEYS.get(event.code);
  if (!hid || event.isComposing || isLetter(event)) return;
  event.preventDefault();
  press({ t: 'kb', hid, down: true }); // again and again while it is held: that PC doesn't repeat it by itself
});
field.addEventListener('keyup', ({ code }) => {
  const event = held.get(`kb ${KEYS.get(code)}`);
  if (event) press(event);
});
field.addEventListener('input', ({ isComposing }) => { if (!isComposing) sendText(); });
field.addEventListener('compositionend', sendText);

window.addEventListener('focus', shareClipboard);
window.addEventListener('blur', letGo);
