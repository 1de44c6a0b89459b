// Which rooms have a window of their own: each holds a lock for as long as its page is there.

const PREFIX = 'window of ';

export const holdWindow = (channelCode) => navigator.locks.request(PREFIX + channelCode, () => new Promise(() => {}));

export async function hasOwnWindow(channelCode) {
  const { held } = await navigator.locks.query();
  return held.some(({ name }) => name === PREFIX + channelCode);
}
