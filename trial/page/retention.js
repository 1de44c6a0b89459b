// How long this machine keeps what was sent: a choice on the own profile, which the program wants to hear after each
// sign-in.

import { ask } from './program.js';
import { getMyId } from './session.js';
import { make } from './views.js';

const DOMAINS = { chat: '대화 보관', message: '쪽지 보관', noti: '알림 보관' };
const PERIODS = { 0: '계속', 1: '1일', 7: '7일', 30: '30일', 90: '90일', 365: '1년' }; // by days

const place = () => `retention.${getMyId()}`;
const loadChoice = () => ({ chat: 0, message: 0, noti: 0, scope: 'all', ...JSON.parse(localStorage.getItem(place())) });

const notice = make('p', { className: 'hint', role: 'alert' });

export async function applyRetention() {
  const { scope, ...days } = loadChoice();
  const rules = Object.entries(days).map(([domain, count]) => [domain, { days: count, scope }]);
  const { errorMsg = '' } = await ask('setLocalRetention', {
    v: 1, device: 'pc', basis: 'rolling24h', userId: getMyId(), source: 'user', locked: false, ...Object.fromEntries(rules) });
  notice.textContent = errorMsg;
}

function choose(change) {
  localStorage.setItem(place(), JSON.stringify({ ...loadChoice(), ...change }));
  applyRetention();
}

export function makeRetentionForm() {
  const choice = loadChoice();
  const keepUnread = make('input', { type: 'checkbox', checked: choice.scope === 'read' });
  keepUnread.addEventListener('change', () => choose({ scope: keepUnread.checked ? 'read' : 'all' }));
  return make('form', { id: 'retention', className: 'settings' },
    make('dl', {}, ...Object.keys(DOMAINS).map((domain) => makePeriod(domain, choice[domain]))),
    make('label', { className: 'choice' }, '읽지 않은 것은 남기기', keepUnread),
    notice);
}

function makePeriod(domain, days) {
  const options = Object.entries(PERIODS).map(([value, name]) => make('option', { value }, name));
  const select = make('select', { name: domain, ariaLabel: DOMAINS[domain] }, ...options);
  select.value = days;
  select.addEventListener('change', () => choose({ [domain]: Number(select.value) }));
  return make('div', {}, make('dt', {}, DOMAINS[domain]), make('dd', {}, select));
}
