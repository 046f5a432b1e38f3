import { createHmac, timingSafeEqual } from 'node:crypto';

/** The contents of an access token. */
export interface Claims {
  iss: string;
  /** The identity of the member who may join. */
  sub: string;
  name: string;
  nbf: number;
  exp: number;
  video: { room: string; roomJoin: boolean; canPublish: boolean; canSubscribe: boolean };
}

const encoded = (value: object): string => Buffer.from(JSON.stringify(value)).toString('base64url');
const seal = (text: string, secret: string): Buffer => createHmac('sha256', secret).update(text).digest();

export function accessToken(claims: Claims, secret: string): string {
  const text = `${encoded({ alg: 'HS256', typ: 'JWT' })}.${encoded(claims)}`;
  return `${text}.${seal(text, secret).toString('base64url')}`;
}

/** Returns the claims of a token. Null if its signature is wrong or if it isn't valid now. */
export function claimsOf(token: string, secret: string, now: number): Claims | null {
  const [head, body = '', signature = ''] = token.split('.');
  const given = Buffer.from(signature, 'base64url');
  const right = seal(`${head}.${body}`, secret);
  if (given.length !== right.length || !timingSafeEqual(given, right)) return null;
  const claims = JSON.parse(Buffer.from(body, 'base64url').toString()) as Claims;
  return claims.video.roomJoin && claims.nbf <= now && now < claims.exp ? claims : null;
}
