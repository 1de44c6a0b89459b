// A field for several lines: as high as what is written, up to a limit, and Enter sends it.

export function fit(field) {
  field.style.height = 'auto';
  if (field.scrollHeight) field.style.height = `${field.scrollHeight}px`; // else nobody sees it yet
}

export function prepareField(field, send) {
  field.addEventListener('input', () => fit(field));
  field.addEventListener('focus', () => fit(field));
  field.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.shiftKey && !event.isComposing) send(event);
  });
}
