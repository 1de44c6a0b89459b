// The organisation's chart. A department's people are asked for when it is opened, and again when something changed.

import { makePersonLine, flatten } from './people.js';
import { ask, explain } from './program.js';
import { clearList, fillList, isNews, make } from './views.js';

const ORG_NOT_LOADED = 1;

const chart = document.querySelector('#organisation');

// Nothing while the program itself is still loading the organisation: "orgReady" tells when it is there.
export async function askOrganisation() {
  try {
    return await ask('getOrgList');
  } catch (error) {
    if (error.errorCode === ORG_NOT_LOADED) showPlaceholders();
    else chart.replaceChildren(make('p', { className: 'hint' }, explain(error, '조직도를 불러오지 못했습니다.')));
    return null;
  }
}

export function showOrganisation(roots) {
  const isFirst = !chart.querySelector('details');
  showContents(chart, roots);
  if (isFirst && chart.children.length === 1) chart.firstElementChild.open = true;
  for (const department of chart.querySelectorAll('details[open]')) loadDepartment(department);
}

export const clearOrganisation = () => clearList(chart);

function showPlaceholders() {
  if (chart.querySelector('details')) return;
  const lines = Array.from({ length: 6 }, () => make('div', { className: 'placeholder' }));
  chart.replaceChildren(make('p', { className: 'hint' }, '조직도를 불러오고 있습니다…'), ...lines);
}

async function loadDepartment(department) {
  const { deptId } = department.dataset;
  showContents(department.querySelector('.contents'), await ask('getOrgSubList', { deptId }));
}

// Departments that are there already stay, and stay open.
function showContents(place, { depts, users = [] }) {
  if (!isNews(place, [depts, users])) return;
  const known = new Map([...place.children].map((element) => [element.dataset.deptId, element]));
  fillList(place, () => [
    ...users.map(flatten).sort(bySeniority).map((person) => makePersonLine(person)),
    ...depts.sort((one, other) => one.deptOrder - other.deptOrder).map(({ deptId, deptName }) => {
      const department = known.get(deptId) ?? makeDepartment(deptId);
      department.querySelector('summary').textContent = deptName;
      return department;
    }),
  ]);
}

function makeDepartment(deptId) {
  const contents = make('div', { className: 'contents' });
  const department = make('details', { data: { deptId } }, make('summary', { className: 'line' }), contents);
  department.addEventListener('toggle', () => {
    if (department.open) loadDepartment(department);
  });
  return department;
}

function bySeniority(one, other) {
  return (one.userOrder ?? 0) - (other.userOrder ?? 0) || one.userName.localeCompare(other.userName, 'ko');
}
