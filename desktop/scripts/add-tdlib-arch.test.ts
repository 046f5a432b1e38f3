import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { addTdlibArch, checkIntegrity, lockEntry } from './add-tdlib-arch.js';

const REGISTRY = 'https://registry.example';
const integrity = 'sha512-7iaw3Ur350mqGo7jwQrpkj9hiYB3Lkc/iBml1JQODbJ6wYX4oOHV+E+IvIh/1nsUNzLDBMxfqa2Ob1f1ACio/w==';
const lockWith = (entry: object) => ({ packages: { 'node_modules/@prebuilt-tdlib/darwin-x64': { version: '1.0.0', ...entry } } });

test('only a package with a hash in the lock file is accepted', () => {
  const read = (entry: object, name = 'darwin-x64', published = true) => lockEntry(lockWith(entry), name, REGISTRY, () => published);
  expect(read({ integrity })).toEqual({ version: '1.0.0', integrity });
  expect(read({ integrity, resolved: `${REGISTRY}/a.tgz` })).toEqual({ version: '1.0.0', integrity });
  const refused: [object, string, string][] = [
    [{ integrity }, '../evil', '"../evil" is not a package name'],
    [{ integrity }, '', '"" is not a package name'],
    [{ integrity }, 'darwin-arm64', 'The lock file has no @prebuilt-tdlib/darwin-arm64'],
    [{ integrity, resolved: `${REGISTRY}.evil.example/a.tgz` }, 'darwin-x64', 'does not come from the package registry'],
    [{}, 'darwin-x64', '--os=darwin --cpu=x64 @prebuilt-tdlib/darwin-x64@1.0.0'],
  ];
  for (const [entry, name, message] of refused) expect(() => read(entry, name), name).toThrow(message);
  expect(() => read({}, 'darwin-x64', false)).toThrow(/no hash for @prebuilt-tdlib\/darwin-x64\. npm doesn't find/);

  checkIntegrity(Buffer.from('foo'), 'sha512-9/u6bgY2+JDlb7vzKD5STG+jIErimDgtYkdB0NxmODJuKCxBvl5CVNiCB3LFUYosWowMf37aGVlKfrU5RT4e1w==');
  expect(() => checkIntegrity(Buffer.from('bar'), integrity)).toThrow('does not match');
  expect(() => checkIntegrity(Buffer.from('foo'), 'sha1-C+7Hteo/D9vJXQ3UfzxbwnXaijM=')).toThrow('no sha512');
});

test('TDLib is installed through npm, and a package with a wrong hash replaces nothing', () => {
  const root = mkdtempSync(path.join(tmpdir(), 'tessarine-tdlib-'));
  try {
    const name = 'linux-x64-glibc';
    const lock = readFileSync('package-lock.json', 'utf8');
    const target = path.join(root, 'node_modules/@prebuilt-tdlib', name);
    mkdirSync(target, { recursive: true });
    writeFileSync(path.join(target, 'old'), '');
    const own = (JSON.parse(lock) as { packages: Record<string, { integrity: string }> }).packages[`node_modules/@prebuilt-tdlib/${name}`]!;
    writeFileSync(path.join(root, 'package-lock.json'), lock.replace(own.integrity, integrity));
    expect(() => addTdlibArch(root, name)).toThrow('does not match the lockfile');
    expect(readdirSync(target)).toEqual(['old']);
    writeFileSync(path.join(root, 'package-lock.json'), lock);
    addTdlibArch(root, name);
    const files = readdirSync(target);
    expect(files).toContain('libtdjson.so');
    expect(files).not.toContain('old');
  } finally {
    rmSync(root, { recursive: true });
  }
});
