import { ask, isInsideProgram } from './program.js';

const greeting = document.querySelector('#greeting');
const status = document.querySelector('#status');
const facts = document.querySelector('#facts');

const names = { platform: '플랫폼', deviceType: '기기 종류' };

function greetingAt(hour) {
  if (hour < 5) return '늦은 밤까지 수고 많으세요';
  if (hour < 12) return '좋은 아침이에요';
  if (hour < 18) return '좋은 오후예요';
  return '오늘도 수고하셨어요';
}

function showStatus(kind, text) {
  status.dataset.kind = kind;
  status.textContent = text;
}

function showFacts(info) {
  facts.replaceChildren(
    ...Object.entries(info).map(([key, value]) => {
      const row = document.createElement('div');
      const name = document.createElement('dt');
      const fact = document.createElement('dd');
      name.textContent = names[key] ?? key;
      fact.textContent = value;
      row.append(name, fact);
      return row;
    }),
  );
}

greeting.textContent = greetingAt(new Date().getHours());

if (isInsideProgram()) {
  try {
    showFacts(await ask('getAppInfo'));
    showStatus('good', '메신저와 연결되었습니다');
  } catch (error) {
    showStatus('bad', `메신저가 응답을 거절했습니다 (${error.errorCode})`);
  }
} else {
  showStatus('bad', '이 화면은 메신저 안에서 열어 주세요');
}
