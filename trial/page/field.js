// A field for several lines: as high as what is written, up to a limit, and Enter sends it.

export function fit(field) {
  field.style.height = 'auto';
  field.style.height = `${field.scrollHeight}px`;
}

export function prepareField(field, send) {
  field.addEventListener('input', () => fit(field));
  field.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.shiftKey && !event.isComposing) send(event);
  });
}
