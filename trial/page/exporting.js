// Saves the open room's chats as a text file. The program asks where.

import { ask, explain } from './program.js';
import { getOpenRoom } from './room.js';

const button = document.querySelector('#export-chats');
const { title } = button;

button.addEventListener('click', async () => {
  try {
    await ask('exportChat', { channelCode: getOpenRoom() });
    button.title = title;
  } catch (error) {
    button.title = explain(error, '내보내지 못했습니다.');
  }
});
