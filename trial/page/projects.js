// The projects: the board of one of them, or the month with the dates of all.

import { clearBoard, showBoard } from './board.js';
import { makeNameInput, openDialog } from './dialog.js';
import { loadIssues } from './issues.js';
import { closeMessage } from './messages.js';
import { clearMonth, showMonth } from './month.js';
import { explain, onceAtATime, onEvent, onPush, post } from './program.js';
import { closeRoom } from './room.js';
import { clearList, isNews, makeButton, showPane } from './views.js';

const MONTH = 'month'; // chosen in place of a project

const pane = document.querySelector('#projects');
const tabs = document.querySelector('#project-tabs');
const newIssue = document.querySelector('#new-issue');
const notice = document.querySelector('#projects-error');

let chosen;

const refresh = onceAtATime(async () => {
  if (pane.hidden) return;
  try {
    const { projects } = await post('getprojects');
    if (chosen !== MONTH && !projects.some(({ projectCode }) => projectCode === chosen)) chosen = projects[0]?.projectCode;
    showTabs(projects);
    if (chosen === MONTH) await showMonth(refresh);
    else await showBoard(chosen ? await loadIssues(chosen) : [], moveIssue);
    notice.textContent = '';
  } catch (error) {
    notice.textContent = explain(error, '프로젝트를 불러오지 못했습니다.');
  }
});

export function clearProjects() {
  refresh.forget();
  chosen = undefined;
  clearList(tabs);
  clearBoard();
  clearMonth();
}

function showTabs(projects) {
  const names = [...projects.map(({ projectCode, icon, projectName }) => [projectCode, `${icon} ${projectName}`.trim()]), [MONTH, '📅 일정']];
  if (!isNews(tabs, [names, chosen])) return;
  tabs.replaceChildren(...names.map(([code, name]) => (
    makeButton({ role: 'tab', ariaSelected: code === chosen, data: { code } }, name, () => {
      chosen = code;
      refresh();
    }))));
  newIssue.hidden = chosen === MONTH || !chosen;
  document.querySelector('#board').hidden = chosen === MONTH;
  document.querySelector('#month').hidden = chosen !== MONTH;
}

async function moveIssue(issueCode, issueStatus) {
  try {
    await post('updateissue', { issueCode, issueStatus });
    await refresh();
  } catch (error) {
    notice.textContent = explain(error, '이슈를 옮기지 못했습니다.');
  }
}

for (const event of ['projectReady', 'issueReady', 'calReady']) onEvent(event, refresh);
onPush(['ModProjectEvent', 'ModIssueEvent', 'ModThreadEvent', 'ModCalEvent'], refresh);

document.querySelector('#open-projects').addEventListener('click', () => {
  closeRoom();
  closeMessage();
  showPane('projects');
  refresh();
});
newIssue.addEventListener('click', () => {
  openDialog('새 이슈', { title: makeNameInput('제목') }, async ({ title }) => {
    await post('createissue', { projectCode: chosen, title });
    refresh();
  });
});
