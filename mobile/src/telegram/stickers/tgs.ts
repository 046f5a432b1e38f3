import { yieldToEventLoop } from '../../crypto/sodium';

/** An animation in the Lottie format. Telegram sends it compressed, as a TGS file. */
export interface Lottie {
  v: string;
  layers: unknown[];
}

export const MAX_TGS_PACKED_BYTES = 64 * 1024;
const MAX_BYTES = 1024 * 1024;
/** The size is checked after each small piece, as a compressed kilobyte may hold a megabyte. */
const PIECE = 256;
const DEEPEST = 64;

export class TgsError extends Error {
  override readonly name = 'TgsError';
  constructor(reason: 'too large' | 'not gzip' | 'not JSON' | 'not Lottie') {
    super(`Not a usable TGS sticker: ${reason}`);
  }
}

async function unpack(packed: Uint8Array<ArrayBuffer>): Promise<string> {
  // For an empty file the stream would report damaged data.
  if (packed.length === 0) return '';
  const { writable, readable } = new DecompressionStream('gzip');
  const writer = writable.getWriter();
  const feed = async () => {
    for (let at = 0; at < packed.length; at += PIECE) await writer.write(packed.subarray(at, at + PIECE));
    await writer.close();
  };
  // The reader below gets the same error.
  feed().catch(() => {});
  const reader = readable.getReader();
  const decoder = new TextDecoder();
  let text = '';
  for (let size = 0; ;) {
    const { done, value } = await reader.read().catch(() => Promise.reject(new TgsError('not gzip')));
    if (done) return text + decoder.decode();
    size += value.length;
    if (size > MAX_BYTES) {
      reader.cancel().catch(() => {});
      throw new TgsError('too large');
    }
    text += decoder.decode(value, { stream: true });
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new TgsError('not JSON');
  }
}

let turn = Promise.resolve();

/** Parses one file at a time and lets the page continue after each. A compressed kilobyte may hold hundreds of thousands of objects. */
function parsedInTurn(text: string): Promise<unknown> {
  const value = turn.then(() => parsed(text));
  turn = value.then(yieldToEventLoop, yieldToEventLoop);
  return value;
}

export const isLottie = (value: unknown): value is Lottie => {
  const { v, layers } = (value ?? {}) as Partial<Lottie>;
  return typeof v === 'string' && Array.isArray(layers);
};

export async function tgsToLottie(packed: Uint8Array<ArrayBuffer>): Promise<Lottie> {
  if (packed.length > MAX_TGS_PACKED_BYTES) throw new TgsError('too large');
  const value = await parsedInTurn(await unpack(packed));
  if (!isLottie(value)) throw new TgsError('not Lottie');
  return value;
}

const MOST = 1e6;
const within = (value: number, least: number): number => Math.min(Math.max(value, least), MOST);

/** The number of frames, and frames per second. The file may contain any values, so both are limited. */
export function timeOf(animation: Lottie): { frames: number; rate: number } {
  const { ip, op, fr } = animation as { ip?: unknown; op?: unknown; fr?: unknown };
  const number = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);
  return { frames: within(Math.ceil(number(op, 1) - number(ip, 0)) || 1, 1), rate: within(number(fr, 60), 0) };
}

/** Returns a copy without expressions, which are scripts. Parts that contain none are shared: the largest animations have 200,000 parts. */
export function withoutExpressions(value: unknown, depth = 0): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= DEEPEST) return Array.isArray(value) ? [] : {};
  if (Array.isArray(value)) {
    let items: unknown[] = value;
    for (let at = 0; at < value.length; at++) {
      const item = withoutExpressions(value[at], depth + 1);
      if (item === value[at]) continue;
      if (items === value) items = [...value];
      items[at] = item;
    }
    return items;
  }
  let copy = value as Record<string, unknown>;
  for (const key in value) {
    const member = (value as Record<string, unknown>)[key];
    const kept = key === 'x' && typeof member === 'string' ? undefined : withoutExpressions(member, depth + 1);
    if (kept === member) continue;
    if (copy === value) copy = { ...copy };
    copy[key] = kept;
  }
  return copy;
}
