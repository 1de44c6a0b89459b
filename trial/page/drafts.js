// What is being written: the field's text, and what goes with it. Each room keeps its own while another one is open.

import { fit } from './field.js';
import { getOpenRoom } from './room.js';

const field = document.querySelector('#chat-text');
const enclosures = document.querySelector('#enclosures');

const drafts = new Map(); // of the rooms that aren't open
let room; // whose draft the field has
let returned = ''; // its beginning, as far as that has come back

const EMPTY = { text: '', enclosed: [], returned: '' };

// Nothing of it stays in the field.
export function takeDraft() {
  const draft = { text: field.value, enclosed: [...enclosures.children], returned };
  show(EMPTY);
  return draft;
}

function show(draft) {
  field.value = draft.text;
  fit(field);
  enclosures.replaceChildren(...draft.enclosed);
  returned = draft.returned;
}

const joinLines = (...texts) => texts.filter(Boolean).join('\n');

// Before what was written there since, and after what has come back before it.
export function giveBackDraft(channelCode, { text, enclosed }) {
  const there = channelCode === room ? takeDraft() : drafts.get(channelCode) ?? EMPTY;
  const earlier = there.text.startsWith(there.returned) ? there.returned : '';
  const since = there.text.slice(earlier.length).replace(/^\n/, '');
  const back = joinLines(earlier, text);
  const draft = { text: joinLines(back, since), enclosed: [...enclosed, ...there.enclosed], returned: back };
  if (channelCode === room) show(draft);
  else drafts.set(channelCode, draft);
}

// A room's own window asks for what was left in the main one. Files and answers stay there.
const windows = new BroadcastChannel('drafts');

export const fetchDraft = () => windows.postMessage({ channelCode: room });

windows.addEventListener('message', ({ data: { channelCode, text } }) => {
  const left = drafts.get(channelCode);
  if (text) {
    if (channelCode !== room) return;
    const there = takeDraft();
    show({ ...there, text: joinLines(there.text, text) });
  } else if (left?.text && !left.enclosed.length) {
    drafts.delete(channelCode);
    windows.postMessage({ channelCode, text: left.text });
  }
});

// They belong to who was signed in.
export const forgetDrafts = () => drafts.clear();

document.addEventListener('roomchange', () => {
  drafts.set(room, takeDraft());
  room = getOpenRoom();
  if (drafts.has(room)) show(drafts.get(room));
});
