import { readFileSync } from 'node:fs';
import { buildWith, exportsOf } from '../build-with';

const ROWS = 'mobile/src/ui/rows.tsx';

/** Returns the source of the rows, extended by a counter: the page's `rowsDrawn` is the number of rendered rows. */
const countedRows = () =>
  readFileSync(ROWS, 'utf8').replace(
    'export function ListRow(',
    `export function ListRow(row) { globalThis.rowsDrawn = (globalThis.rowsDrawn ?? 0) + 1; return drawRow(row); }
     function drawRow(`,
  );

/** Builds the app with two Telegram accounts and one Instagram account, all of them fakes in memory. Returns the main script. */
export const buildWithAccounts = (): Promise<string> =>
  buildWith('chat-list', {
    [ROWS]: countedRows(),
    'mobile/src/telegram/services.ts': exportsOf('tests/chat-list/telegram.ts'),
    'mobile/src/instagram/services.ts': exportsOf('tests/chat-list/instagram.ts'),
    'mobile/src/telegram/screens/index.ts': exportsOf('tests/chat-list/telegram-screens.tsx'),
    'mobile/src/instagram/screens/index.ts': exportsOf('tests/chat-list/instagram-screens.tsx'),
  });
