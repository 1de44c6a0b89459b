// What a right click on a field offers.

import { makeMenu, makeMenuItem } from './menu.js';

const COMMANDS = { cut: '잘라내기', copy: '복사' };

const open = makeMenu('field-menu');

// A script can't paste, but it may read what there is.
async function paste() {
  const clipboardData = new DataTransfer();
  const [item] = await navigator.clipboard.read();
  for (const type of item.types) {
    const content = await item.getType(type);
    if (type === 'text/plain') clipboardData.setData(type, await content.text());
    if (type.startsWith('image/')) clipboardData.items.add(new File([content], 'image.png', { type }));
  }
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  const isText = document.activeElement.dispatchEvent(event); // nobody has taken it for something else
  if (isText) document.execCommand('insertText', false, clipboardData.getData('text/plain'));
}

document.addEventListener('contextmenu', (event) => {
  if (!event.target.closest('input:not([type=checkbox]), textarea, [contenteditable]')) return;
  event.preventDefault();
  const possible = Object.entries(COMMANDS).filter(([command]) => document.queryCommandEnabled(command));
  const selection = getSelection();
  // Other fields know theirs when the keyboard comes back.
  const place = event.target.isContentEditable && selection.rangeCount && selection.getRangeAt(0).cloneRange();
  const makeItem = (className, text, act) => makeMenuItem({ className }, text, () => {
    if (place) selection.setBaseAndExtent(place.startContainer, place.startOffset, place.endContainer, place.endOffset);
    act();
  });
  open(event,
    ...possible.map(([command, text]) => makeItem(command, text, () => document.execCommand(command))),
    makeItem('paste', '붙여넣기', paste));
});
