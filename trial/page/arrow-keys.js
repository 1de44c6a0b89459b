// The arrow keys walk through the lines of a list; left and right close and open departments.

const HIDDEN = '[hidden], details:not([open]) > :not(summary)';

export function walkByArrows(list) {
  const go = (from, steps) => {
    const stops = [...list.querySelectorAll('input, .line')].filter((stop) => !stop.closest(HIDDEN));
    return stops[stops.indexOf(from) + steps];
  };
  const moves = {
    ArrowDown: (from) => go(from, 1),
    ArrowUp: (from) => go(from, -1),
    ArrowRight: (line) => setOpen(line, true),
    ArrowLeft: (line) => setOpen(line, false) ?? line.closest('.contents')?.previousElementSibling,
  };
  list.addEventListener('keydown', (event) => {
    const isTyping = event.target.matches('input') && !['ArrowDown', 'ArrowUp'].includes(event.key);
    const target = !isTyping && moves[event.key]?.(event.target);
    if (!target) return;
    event.preventDefault();
    target.focus();
  });
}

// The line itself when that changed something.
function setOpen(line, open) {
  const department = line.matches('summary') ? line.parentElement : null;
  if (!department || department.open === open) return undefined;
  department.open = open;
  return line;
}
