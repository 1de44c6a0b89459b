// What is being written: the field's text, and what goes with it. Each room keeps its own while another one is open.

import { fit } from './field.js';
import { getOpenRoom } from './room.js';

const field = document.querySelector('#chat-text');
const enclosures = document.querySelector('#enclosures');

const drafts = new Map(); // of the rooms that aren't open
let room; // whose draft the field has

// Nothing of it stays in the field.
export function takeDraft() {
  const draft = { text: field.value, enclosed: [...enclosures.children] };
  show({ text: '', enclosed: [] });
  return draft;
}

function show({ text, enclosed }) {
  field.value = text;
  fit(field);
  enclosures.replaceChildren(...enclosed);
}

// Before what was written there since.
export function giveBackDraft(channelCode, { text, enclosed }) {
  const since = (channelCode === room ? takeDraft() : drafts.get(channelCode)) ?? { text: '', enclosed: [] };
  const draft = { text: [text, since.text].filter(Boolean).join('\n'), enclosed: [...enclosed, ...since.enclosed] };
  if (channelCode === room) show(draft);
  else drafts.set(channelCode, draft);
}

// They belong to who was signed in.
export const forgetDrafts = () => drafts.clear();

document.addEventListener('roomchange', () => {
  drafts.set(room, takeDraft());
  room = getOpenRoom();
  if (drafts.has(room)) show(drafts.get(room));
});
