// Where the files that people send come from: the program's dialog, other windows, and the clipboard.

import { encloseFile } from './enclosures.js';
import { ask, askAboutFiles } from './program.js';
import { getOpenRoom } from './room.js';
import { sendFile } from './uploads.js';

const room = document.querySelector('#room');
const field = document.querySelector('#chat-text');

async function pick() {
  const channelCode = getOpenRoom(); // another one may be open when they are chosen
  const { files } = await ask('pickFile', { multiple: true });
  for (const { fileName: name, fileSize: size, filePath: path } of files) sendFile(channelCode, { name, size, path });
  field.focus();
}

async function drop(event) {
  event.preventDefault();
  room.classList.remove('takes-files');
  const channelCode = getOpenRoom();
  const dropped = [...event.dataTransfer.files];
  const told = dropped.map(({ name, size }) => ({ fileName: name, fileSize: size }));
  const { files } = await askAboutFiles(dropped, 'resolveDroppedFiles', { files: told });
  for (const [index, { nativeTempId: path }] of files.entries()) {
    const { name, size } = dropped[index];
    sendFile(channelCode, { name, size, ...(path ? { path } : { blob: dropped[index] }) });
  }
  field.focus();
}

// Nobody has seen yet what the clipboard holds.
function paste(event) {
  const files = [...event.clipboardData.files];
  if (!files.length) return;
  event.preventDefault();
  for (const file of files) encloseFile(file.name, file);
}

room.addEventListener('dragover', (event) => {
  if (!event.dataTransfer.types.includes('Files')) return;
  event.preventDefault();
  room.classList.add('takes-files');
});
room.addEventListener('dragleave', (event) => {
  if (!room.contains(event.relatedTarget)) room.classList.remove('takes-files');
});
room.addEventListener('drop', drop);
field.addEventListener('paste', paste);
document.querySelector('#attach').addEventListener('click', pick);
