type Field = HTMLInputElement | HTMLTextAreaElement;

/** What stood in a field before the user first wrote there. */
const before = new WeakMap<Field, string>();

// Before any view can stop the event.
document.addEventListener(
  'beforeinput',
  ({ target }) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    if (isField && !before.has(target)) before.set(target, target.value);
  },
  { capture: true },
);

/** Whether a form holds words that stand nowhere else. Searches and the chats' own fields, which have no label, are none. */
export const isFormChanged = (): boolean =>
  [...document.querySelectorAll<Field>('input, textarea')].some(
    (field) => field.labels?.length && before.has(field) && field.value !== '' && field.value !== before.get(field),
  );
