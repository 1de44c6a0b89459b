// A room in a window of its own.

import './attaching.js';
import './capture.js';
import './chat-menu.js';
import './composer.js';
import { fetchDraft } from './drafts.js';
import './exporting.js';
import './field-menu.js';
import './room-search.js';
import { openRoom } from './room.js';
import { holdWindow } from './room-windows.js';

// The program calls this when the page is there.
window.initPage = ({ channelCode }) => {
  holdWindow(channelCode);
  openRoom(channelCode);
  fetchDraft();
};
window.addEventListener('focus', fetchDraft);
