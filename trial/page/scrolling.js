// Where one is in the open room's chats. Who sees the last one goes on seeing the last one; everybody else is told when there
// is something new below.

import { make } from './views.js';

const scroller = document.querySelector('#room-chats');
const news = make('button', { id: 'news-below', hidden: true }, '새 메시지 ↓');
news.addEventListener('mousedown', (event) => event.preventDefault()); // whoever writes goes on writing
scroller.after(news);

let end = 0; // where one saw the last chat, though more may be below by now; null for whoever has scrolled up

export const isAtEnd = () => scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < 60;

export function scrollToEnd() {
  scroller.scrollTop = scroller.scrollHeight;
  end = scroller.scrollTop;
  news.hidden = true;
}

export function scrollToChat(chat) {
  end = null;
  chat.scrollIntoView({ block: 'center' });
  notePlace();
}

function notePlace() {
  if (isAtEnd()) {
    end = scroller.scrollTop;
    news.hidden = true;
  } else if (scroller.scrollTop !== end) {
    end = null;
  }
}

// `go` leads there.
export function tellOfNews(go = scrollToEnd) {
  news.onclick = go;
  news.hidden = false;
}

scroller.addEventListener('scroll', notePlace);
const observer = new ResizeObserver(() => end !== null && scrollToEnd());
observer.observe(scroller);
observer.observe(scroller.firstElementChild);
document.addEventListener('roomchange', () => { news.hidden = true; });
