// A chat that begins with "콕!" pokes whoever gets it: the window shakes, a voice says ouch, and the rest of the chat
// stands on all screens until somebody is there to read it.

import { isPanel } from './panel.js';
import { onPush, tell } from './program.js';
import { readContents } from './quotes.js';
import { getMyId } from './session.js';

const SIGN = '콕!';

export const isPoke = (text) => text.startsWith(SIGN);

onPush(['SendChatEvent'], ({ sendUserId, sendUserName, contents }) => {
  const { text: written } = readContents(contents);
  if (isPanel() || sendUserId === getMyId() || !isPoke(written)) return; // once is enough
  const text = written.slice(SIGN.length).trim() || SIGN;
  tell('windowShake', { amplitudePx: 24, durationMs: 1500, voice: true });
  tell('pokeBanner', { text, fromName: sendUserName, durationMs: 3000, holdWhileIdle: true });
});
