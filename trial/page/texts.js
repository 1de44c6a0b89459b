// Names, dates and sizes as people read them.

import { getMyId } from './session.js';

const time = new Intl.DateTimeFormat('ko', { hour: 'numeric', minute: '2-digit' });
const day = new Intl.DateTimeFormat('ko', { month: 'long', day: 'numeric' });
const fullDay = new Intl.DateTimeFormat('ko', { dateStyle: 'full' });

export const formatTime = (date) => time.format(date);
export const formatDay = (date) => fullDay.format(date);

// As short as it can be: the time for today, else the day.
export function formatNews(date) {
  if (!date) return '';
  return formatDay(date) === formatDay(Date.now()) ? formatTime(date) : day.format(date);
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
