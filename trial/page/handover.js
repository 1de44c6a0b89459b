// Gives the program files that have no path on the disk: piece by piece, since it would stand still for a large one.

import { ask } from './program.js';

const readBase64 = (blob) => new Promise((resolve, reject) => {
  const reader = new FileReader();
  reader.onload = () => resolve(reader.result.split(',', 2)[1] ?? '');
  reader.onerror = () => reject(reader.error);
  reader.readAsDataURL(blob);
});

// Resolves with what the program calls the file from now on. `onProgress` hears how much is there, in percent.
export async function handOver(blob, { fileName, onProgress, signal }) {
  const fileSize = blob.size;
  const { transferId, chunkSize } = await ask('uploadChunkBegin', { target: 'chat', fileName, fileSize });
  const totalChunks = Math.max(1, Math.ceil(fileSize / chunkSize));
  try {
    for (let index = 0; index < totalChunks; index += 1) {
      const offset = index * chunkSize;
      const piece = blob.slice(offset, offset + chunkSize);
      const base64 = await readBase64(piece);
      signal.throwIfAborted();
      await ask('uploadChunkPart', { transferId, index, offset, size: piece.size, base64 });
      onProgress(((index + 1) / totalChunks) * 100);
    }
    const { nativeTempId } = await ask('uploadChunkCommit', { transferId, fileSize, totalChunks });
    return nativeTempId;
  } catch (error) {
    await ask('uploadChunkAbort', { transferId });
    throw error;
  }
}
