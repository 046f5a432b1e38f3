import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { readTelegramConfig } from './host';

test('only a build with whole keys has Telegram', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'tessarine-keys-'));
  const keysFile = path.join(folder, 'telegram-keys.json');
  const read = () => readTelegramConfig({ keysFile, dataRoot: '/data', version: '1.8' });
  try {
    expect(read()).toBeNull();
    const apiHash = '0123456789abcdef'.repeat(2);
    const bad = [
      null,
      5,
      { apiHash },
      { apiId: 0, apiHash },
      { apiId: '5', apiHash },
      { apiId: 1.5, apiHash },
      { apiId: 5, apiHash: apiHash.toUpperCase() },
    ];
    for (const text of ['{"apiId":', ...bad.map((keys) => JSON.stringify(keys))]) {
      writeFileSync(keysFile, text);
      expect(read(), text).toBeNull();
    }
    writeFileSync(keysFile, JSON.stringify({ apiId: 5, apiHash }));
    expect(read()).toEqual({ apiId: 5, apiHash, databaseRoot: '/data', version: '1.8' });
  } finally {
    rmSync(folder, { recursive: true });
  }
});
