// An issue in a window of its own, with its comments.

import './field-menu.js';
import { fit, prepareField } from './field.js';
import { PRIORITIES, STATES, findPeople, formatDue, loadIssues } from './issues.js';
import { linkify } from './links.js';
import { makeAvatar } from './people.js';
import { explain, onceAtATime, onEvent, onPush, post } from './program.js';
import { getMyId } from './session.js';
import { formatNews } from './texts.js';
import { isNews, make } from './views.js';

const view = document.querySelector('#issue');
const state = document.querySelector('#issue-state');
const list = document.querySelector('#chats');
const form = document.querySelector('#composer');
const text = form.querySelector('textarea');
const notice = document.querySelector('#issue-error');

let place = {}; // the codes of the issue and its project
let threadCode;

const refresh = onceAtATime(async () => {
  try {
    const issue = (await loadIssues(place.projectCode)).find(({ issueCode }) => issueCode === place.issueCode);
    view.hidden = !issue;
    if (!issue) {
      notice.textContent = '이슈를 찾을 수 없습니다.';
      return;
    }
    threadCode = issue.threadCode;
    const { comments } = threadCode ? await post('getthreadcomments', { threadCode }) : { comments: [] };
    const people = await findPeople([issue.assigneeUserId, ...comments.map(({ userId }) => userId)]);
    showIssue(issue, people);
    showComments(comments, people);
    notice.textContent = '';
  } catch (error) {
    notice.textContent = explain(error, '이슈를 불러오지 못했습니다.');
  }
});

function showIssue(issue, people) {
  document.querySelector('#issue-title').textContent = issue.title;
  document.querySelector('#issue-description').textContent = issue.description;
  state.value = issue.issueStatus;
  const facts = { assignee: people.get(issue.assigneeUserId)?.userName, due: formatDue(issue), priority: PRIORITIES[issue.priority] };
  for (const [name, fact] of Object.entries(facts)) document.querySelector(`#issue-${name}`).textContent = fact || '없음';
}

function showComments(comments, people) {
  if (!isNews(list, comments)) return;
  list.replaceChildren(...comments.map((comment) => makeComment(comment, people.get(comment.userId) ?? comment)));
  list.lastChild?.scrollIntoView();
}

function makeComment({ commentId, userId, contents, createdDate }, author) {
  const side = userId === getMyId() ? 'mine' : 'theirs';
  return make('li', { className: `chat ${side}`, data: { commentId } },
    makeAvatar(author),
    make('span', { className: 'sender' }, author.userName),
    make('p', { className: 'text' }, ...linkify(contents)),
    make('span', { className: 'facts' }, formatNews(createdDate)));
}

async function send(event) {
  event.preventDefault();
  const contents = text.value.trim();
  if (!contents) return;
  text.value = '';
  fit(text);
  try {
    await post('addthreadcomment', { threadCode, contents });
    refresh();
  } catch (error) {
    notice.textContent = explain(error, '댓글을 남기지 못했습니다.');
    text.value = [contents, text.value].filter(Boolean).join('\n');
    fit(text);
  }
}

async function move() {
  try {
    await post('updateissue', { issueCode: place.issueCode, issueStatus: state.value });
  } catch (error) {
    notice.textContent = explain(error, '상태를 바꾸지 못했습니다.');
  }
  refresh();
}

// The program calls this when the page is there.
window.initPage = (opened) => {
  place = opened;
  refresh();
  text.focus();
};

for (const event of ['projectReady', 'issueReady', 'threadReady']) onEvent(event, refresh);
onPush(['ModIssueEvent', 'ModThreadEvent'], refresh);
state.append(...Object.entries(STATES).map(([value, name]) => make('option', { value }, name)));
state.addEventListener('change', move);
prepareField(text, send);
form.addEventListener('submit', send);
