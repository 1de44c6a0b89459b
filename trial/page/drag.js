// Rooms leave this window by the mouse and come back by it: one that is dragged out of the list gets a window of its
// own, and such a window can be dropped here.

import { leaveRoom, openRoom } from './room.js';
import { tell } from './program.js';

const lists = document.querySelector('#lists');
const dropZone = document.querySelector('#drop-zone');

let dragged; // the room's code, while the mouse is still in the list

document.querySelector('#rooms').addEventListener('pointerdown', ({ button, target }) => {
  dragged = button === 0 ? target.closest('.line')?.dataset.channelCode : undefined;
});
document.addEventListener('pointerup', () => { dragged = undefined; });
document.addEventListener('pointermove', ({ clientX, clientY, screenX, screenY }) => {
  const { left, right, top, bottom } = lists.getBoundingClientRect();
  const isInList = clientX >= left && clientX < right && clientY >= top && clientY < bottom;
  if (!dragged || isInList) return;
  tell('dragOutChat', { channelCode: dragged, screenX, screenY });
  leaveRoom(dragged);
  dragged = undefined;
});

// The program calls these while the user moves a room's window over this one, and when they let it go.
window._showDropZone = () => { dropZone.hidden = false; };
window._hideDropZone = () => { dropZone.hidden = true; };
window._tryDropInChat = (channelCode, x, y) => {
  if (document.elementFromPoint(x / devicePixelRatio, y / devicePixelRatio) !== dropZone) return;
  tell('closeWindow', { windowType: 'chat', entityKey: channelCode });
  openRoom(channelCode);
};
