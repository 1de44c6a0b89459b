// Names, dates and sizes as people read them.

import { getMyId } from './session.js';

const time = new Intl.DateTimeFormat('ko', { hour: 'numeric', minute: '2-digit' });
const day = new Intl.DateTimeFormat('ko', { month: 'long', day: 'numeric' });
const dayOfAnotherYear = new Intl.DateTimeFormat('ko', { dateStyle: 'medium' });
const fullDay = new Intl.DateTimeFormat('ko', { dateStyle: 'full' });

export const formatTime = (date) => time.format(date);
export const formatDay = (date) => fullDay.format(date);

// As short as it can be: the time for today, else the day.
export function formatNews(date) {
  if (!date) return '';
  if (formatDay(date) === formatDay(Date.now())) return formatTime(date);
  const isThisYear = new Date(date).getFullYear() === new Date().getFullYear();
  return (isThisYear ? day : dayOfAnotherYear).format(date);
}

export function formatSize(bytes) {
  const power = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), 3);
  return `${(bytes / 1024 ** power).toFixed(power && 1)} ${['B', 'KB', 'MB', 'GB'][power]}`;
}

// Rooms without a name are called after the others in them.
export function nameRoom({ channelName, masterChannelName, channelMemberList }) {
  const others = channelMemberList.filter(({ userId }) => userId !== getMyId());
  return channelName || masterChannelName || others.map(({ userName, userId }) => userName ?? userId).join(', ') || '나와의 대화';
}
