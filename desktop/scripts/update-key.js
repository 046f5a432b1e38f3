// The release key. Its private half signs the update list of each release, its public half is in the shell's configuration.
import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';

export const keyPath = process.env.TESSARINE_UPDATE_KEY || path.join(os.homedir(), '.ssh', 'tessarine-update.pem');

export const privateKey = (file = keyPath) => createPrivateKey(readFileSync(file));

export const publicKeyOf = (key) => createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64');

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  if (!existsSync(keyPath)) {
    const made = generateKeyPairSync('ed25519').privateKey.export({ format: 'pem', type: 'pkcs8' });
    // Never overwrite a key that was created in the meantime: installed apps may trust it.
    writeFileSync(keyPath, made, { mode: 0o600, flag: 'wx' });
    console.log(`Created ${keyPath}. Keep a copy somewhere safe.`);
  }
  console.log(`UPDATE_PUBLIC_KEY: '${publicKeyOf(privateKey())}'`);
}
