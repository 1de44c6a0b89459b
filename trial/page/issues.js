// What the board and the window of an issue both know of issues.

import { findPerson } from './people.js';
import { post } from './program.js';

export const STATES = { TODO: '할 일', IN_PROGRESS: '진행 중', DONE: '완료' };
export const PRIORITIES = { LOW: '낮음', NORMAL: '보통', HIGH: '높음' };

const day = new Intl.DateTimeFormat('ko', { month: 'long', day: 'numeric' });

export const formatDue = ({ dueDate }) => (dueDate ? `${day.format(dueDate)}까지` : '');

// The program knows a project's issues; for a single one it would ask the server.
export const loadIssues = async (projectCode) => (await post('getissues', { projectCode })).issues;

// People by their ids, each asked for once.
export async function findPeople(userIds) {
  const known = [...new Set(userIds)].filter(Boolean);
  return new Map(await Promise.all(known.map(async (userId) => [userId, await findPerson(userId)])));
}
