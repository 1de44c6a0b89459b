// A month with its dates: those of the projects, and one's own.

import { post } from './program.js';
import { clearList, isNews, make, makeButton } from './views.js';

const WEEKDAYS = ['일', '월', '화', '수', '목', '금', '토'];

const view = document.querySelector('#month');

const today = new Date();
let month = new Date(today.getFullYear(), today.getMonth());

const pad = (number) => String(number).padStart(2, '0');
const toText = (date) => `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;

// `turn()` is called when another month is wanted.
export async function showMonth(turn) {
  const [year, number] = [month.getFullYear(), month.getMonth() + 1];
  const { events } = await post('getcaleventsbymouth', { year, month: number });
  if (!isNews(view, [year, number, events])) return;
  const go = (step) => () => {
    month = new Date(year, month.getMonth() + step);
    turn();
  };
  view.replaceChildren(
    make('header', {},
      make('h2', {}, `${year}년 ${number}월`),
      makeButton({ className: 'icon', title: '지난달' }, '‹', go(-1)),
      makeButton({ className: 'icon', title: '다음 달' }, '›', go(1))),
    make('ol', {}, ...WEEKDAYS.map((name) => make('li', { className: 'weekday' }, name)), ...listDays().map((day) => makeDay(day, events))));
}

export const clearMonth = () => clearList(view);

// Whole weeks.
function listDays() {
  const [year, number] = [month.getFullYear(), month.getMonth()];
  const begin = 1 - month.getDay();
  const weeks = Math.ceil((new Date(year, number + 1, 0).getDate() + month.getDay()) / 7);
  return Array.from({ length: weeks * 7 }, (_, index) => new Date(year, number, begin + index));
}

function makeDay(day, events) {
  const date = toText(day);
  const shown = events.filter(({ eventDate, endDate }) => eventDate <= date && date <= (endDate || eventDate));
  const cell = make('li', { className: 'day', data: { date } }, make('time', {}, day.getDate()), ...shown.map((event) => makeDate(event, day, date)));
  cell.classList.toggle('today', date === toText(new Date()));
  cell.classList.toggle('outside', day.getMonth() !== month.getMonth());
  return cell;
}

// One that lasts several days is named on the first, and on each Sunday.
function makeDate({ calCode, title, eventDate, endDate, startTime, color }, day, date) {
  const isFirst = date === eventDate;
  const text = isFirst || day.getDay() === 0 ? `${startTime} ${title}`.trim() : '\u00a0';
  const entry = make('span', { className: 'date', title, data: { calCode } }, text);
  entry.classList.toggle('goes-on', date < endDate);
  entry.classList.toggle('went-on', !isFirst);
  entry.style.setProperty('--color', color);
  return entry;
}
