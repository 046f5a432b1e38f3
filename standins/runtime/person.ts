// Shows the system's dialogs and menus as `prompt()` in the page, for the user of a visible window.
import { BrowserWindow } from './browser-window';
import type { ActKind, Acts, MenuEntry } from './desk';

const choice = (text: string, options: string[]): string => [text, '', ...options.map((option, at) => `${at + 1}  ${option}`)].join('\n');

function labels(menu: MenuEntry[], before: string[] = []): string[][] {
  return menu
    .filter(({ type, enabled }) => type !== 'separator' && enabled !== false)
    .flatMap(({ label, submenu }) => (submenu ? labels(submenu, [...before, label]) : [[...before, label]]));
}

async function prompt(text: string, initial = ''): Promise<string | null> {
  const contents = BrowserWindow.getAllWindows()[0]?.webContents;
  if (!contents) return null;
  const expression = `prompt(${JSON.stringify(text)}, ${JSON.stringify(initial)})`;
  const { result } = await contents.cdp<{ result: { value: string | null } }>('Runtime.evaluate', { expression, returnByValue: true });
  return result.value;
}

/** Returns undefined if the user has cancelled: the dialog's fallback answer then applies. */
export async function askPerson(kind: ActKind, detail: Acts[ActKind]): Promise<unknown> {
  if (kind === 'messageBox') {
    const { message, detail: more, buttons } = detail as Acts['messageBox'];
    const given = await prompt(choice([message, more].filter(Boolean).join('\n\n'), buttons), '1');
    return given && buttons[Number(given) - 1] ? Number(given) - 1 : undefined;
  }
  if (kind === 'popup') {
    const items = labels((detail as Acts['popup']).menu);
    return items[
      Number(
        await prompt(
          choice(
            'Choose',
            items.map((path) => path.join(' → ')),
          ),
        ),
      ) - 1
    ];
  }
  if (kind === 'openDialog') return (await prompt('Path of the file to open (several: separated by ";")'))?.split(';').filter(Boolean);
  if (kind === 'saveDialog') return (await prompt('Save as (a full path)', (detail as Acts['saveDialog']).defaultPath)) ?? undefined;
  return undefined;
}
