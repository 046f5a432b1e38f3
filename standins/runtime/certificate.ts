// A certificate for one run. Clients trust its key alone, by its hash.
import { createHash, X509Certificate } from 'node:crypto';
import type { Certificate } from './settings';

export async function certificate(): Promise<Certificate> {
  // Loading it takes longer than making one: who has a certificate does without.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: 'stand-in' }], { keyType: 'ec', algorithm: 'sha256' });
  const spki = new X509Certificate(made.cert).publicKey.export({ type: 'spki', format: 'der' });
  return { key: made.private, cert: made.cert, spki: createHash('sha256').update(spki).digest('base64') };
}
