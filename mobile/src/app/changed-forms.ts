type Field = HTMLInputElement | HTMLTextAreaElement;

/** The text of each field before the user first changed it. */
const originalTexts = new WeakMap<Field, string>();

// Listen in the capture phase: no view can stop the event before that.
document.addEventListener(
  'beforeinput',
  ({ target }) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    if (isField && !originalTexts.has(target)) originalTexts.set(target, target.value);
  },
  { capture: true },
);

/** Whether a form has unsaved input. Search fields and the chats' message fields don't count: they have no label. */
export const isFormChanged = (): boolean =>
  [...document.querySelectorAll<Field>('input, textarea')].some(
    (field) => field.labels?.length && originalTexts.has(field) && field.value !== '' && field.value !== originalTexts.get(field),
  );
