// Messages that disappear: veiled until somebody opens them, then with the time that is left.

import { ask, explain, isInsideProgram, tell } from './program.js';
import { showContents } from './quotes.js';
import { getMyId } from './session.js';
import { make, makeButton } from './views.js';

const TEXT = 1; // bits of "chatType"
const DISAPPEARS = 0x8000;
const TIMES = [['🔥', 0], ['10초', 10], ['1분', 60], ['1시간', 3600]];

const opened = new Set(); // codes of chats

export const disappears = ({ chatType }) => (chatType & DISAPPEARS) !== 0;

export function makeBurning(chat) {
  if (chat.state === -1) return make('p', { className: 'text deleted' }, '🔥 사라진 메시지입니다.');
  // The program may have fetched it before the server knew that it can show it.
  if (chat.redacted || (chat.sendUserId !== getMyId() && !opened.has(chat.chatCode))) {
    return makeVeil(chat, '🔥 눌러서 메시지 열기');
  }
  return make('p', { className: 'text burning' }, ...showContents(chat.contents), makeTimeLeft(chat.burn));
}

const makeVeil = (chat, text) => makeButton({ className: 'text burning' }, text, () => open(chat));

async function open(chat) {
  const { channelCode, chatCode } = chat;
  let element;
  try {
    const { items: [item] } = await ask('openChat', { channelCode, chatCodes: [chatCode] });
    if (item.state !== 'LIVE') return; // an event tells that it is gone
    opened.add(chatCode);
    element = makeBurning({ ...chat, ...item.chat, burn: item.burn });
  } catch (error) {
    element = makeVeil(chat, explain(error, '메시지를 열지 못했습니다.'));
  }
  // It may have been drawn anew meanwhile.
  document.querySelector(`[data-chat-code="${CSS.escape(chatCode)}"] .burning`)?.replaceWith(element);
}

// Only the flame while nobody has opened it.
function makeTimeLeft({ roomDeadline, serverTime } = {}) {
  const clock = make('span', { className: 'time-left' }, '🔥');
  if (!roomDeadline) return clock;
  const end = performance.now() + roomDeadline - serverTime;
  const show = () => { clock.textContent = `🔥 ${formatTimeLeft(end - performance.now())}`; };
  show();
  const timer = setInterval(() => (clock.isConnected ? show() : clearInterval(timer)), 250);
  return clock;
}

function formatTimeLeft(ms) {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return seconds < 100 ? `${seconds}초` : `${Math.round(seconds / 60)}분`;
}

// ---- Sending: a button beside the text goes through the times

const BUTTON = { id: 'burn-time', type: 'button', className: 'icon', title: '열면 사라지는 메시지', ariaPressed: 'false' };

let choice = 0;

// What a chat has beside its text.
export function getBurnChoice() {
  const [, burnSeconds] = TIMES[choice];
  return burnSeconds ? { chatType: TEXT | DISAPPEARS, additional: { burnSeconds } } : {};
}

const button = makeButton(BUTTON, TIMES[0][0], () => {
  choice = (choice + 1) % TIMES.length;
  [button.textContent] = TIMES[choice];
  button.ariaPressed = String(choice > 0);
});
document.querySelector('#attach').after(button);

if (isInsideProgram()) tell('declareCaps', { caps: ['burn1'], docGen: String(performance.timeOrigin) });
