// Creates a self-signed certificate for one run. Clients trust it by the hash of its public key.
import { createHash, X509Certificate } from 'node:crypto';
import type { Certificate } from './settings';

export async function certificate(): Promise<Certificate> {
  // Imported on demand: loading this package takes longer than creating the certificate.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: 'stand-in' }], { keyType: 'ec', algorithm: 'sha256' });
  const spki = new X509Certificate(made.cert).publicKey.export({ type: 'spki', format: 'der' });
  return { key: made.private, cert: made.cert, spki: createHash('sha256').update(spki).digest('base64') };
}
