import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { licencesOf } from './licences.js';

test('a bundled package is listed with its dependencies, and one without a licence text stops the build', () => {
  const home = mkdtempSync(path.join(tmpdir(), 'tessarine-licences-'));
  const install = (name: string, about: object, licence?: string) => {
    const folder = path.join(home, 'node_modules', name);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'package.json'), JSON.stringify({ name, version: '1.2.3', license: 'MIT', ...about }));
    if (licence) writeFileSync(path.join(folder, 'LICENCE.md'), licence);
    return path.join(folder, 'dist/index.js');
  };
  try {
    const outer = install('@tea/pot', { dependencies: { leaves: '1', '@types/leaves': '1' } }, 'Pour freely');
    install('@tea/pot/node_modules/leaves', { name: 'leaves', license: 'Apache-2.0' }, 'Steep freely');
    const { licences, texts } = licencesOf([outer]);
    const named = (name: string) => licences.find((licence: { name: string }) => licence.name === name);
    expect(named('@tea/pot')).toMatchObject({ version: '1.2.3', licence: 'MIT', texts: ['@tea/pot'] });
    expect([named('leaves').licence, texts.leaves]).toEqual(['Apache License 2.0', 'Steep freely']);
    expect(() => licencesOf([install('bare', {})])).toThrow('bare ships without the text of its licence.');
  } finally {
    rmSync(home, { recursive: true });
  }
});
