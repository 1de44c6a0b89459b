// Where the files that people send come from: the program's dialog, other windows, and the clipboard.

import { ask, askAboutFiles } from './program.js';
import { sendFile } from './uploads.js';

const room = document.querySelector('#room');

async function pick() {
  const { files } = await ask('pickFile', { multiple: true });
  for (const { fileName: name, fileSize: size, filePath: path } of files) sendFile({ name, size, path });
}

const sendBlob = (file) => sendFile({ name: file.name, size: file.size, blob: file });

async function drop(event) {
  event.preventDefault();
  room.classList.remove('takes-files');
  const dropped = [...event.dataTransfer.files];
  const told = dropped.map(({ name, size }) => ({ fileName: name, fileSize: size }));
  const { files } = await askAboutFiles(dropped, 'resolveDroppedFiles', { files: told });
  for (const [index, { nativeTempId: path }] of files.entries()) {
    const { name, size } = dropped[index];
    if (path) sendFile({ name, size, path });
    else sendBlob(dropped[index]);
  }
}

function paste(event) {
  const files = [...event.clipboardData.files];
  if (!files.length) return;
  event.preventDefault();
  files.forEach(sendBlob);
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
document.querySelector('#chat-text').addEventListener('paste', paste);
document.querySelector('#attach').addEventListener('click', pick);
