import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { document, recording } from '../site/demo/documents';
import { type Look, portrait } from '../site/demo/portraits';
import { type SceneName, emblem, photograph } from '../site/demo/scenes';
import { sourceStamp } from '../site/demo/stamp';

/** How the bytes of a file are come by, as plain data. */
export type Source =
  | { kind: 'photo'; scene: SceneName; seed: number; width: number }
  | { kind: 'portrait'; look: Look; seed: number; width: number }
  | { kind: 'emblem'; scene: SceneName; seed: number; width: number }
  | { kind: 'document'; name: string }
  | { kind: 'recording'; seconds: number }
  | { kind: 'text'; text: string }
  | { kind: 'bytes'; base64: string }
  | { kind: 'filler'; size: number }
  /** A small file made by hand, which lies beside this one. */
  | { kind: 'made'; name: string }
  /** Something that the user sent. */
  | { kind: 'copy'; from: string };

type Drawn = Extract<Source, { width: number }>;

// The stand-ins run from the repository's root.
const MADE = 'standins/telegram/made';
const DRAWN = path.join('.cache', 'telegram');

const heightOf = ({ kind, width }: Drawn) => (kind === 'photo' ? Math.round(width / 1.5) : width);

function draw(source: Drawn, quality?: number): Uint8Array {
  if (source.kind === 'portrait') return portrait(source.look, source.seed, source.width);
  if (source.kind === 'emblem') return emblem(source.scene, source.seed, source.width);
  return photograph(source.scene, source.seed, source.width).jpeg(quality);
}

/** A tiny picture to show while the real one is on its way. */
export function miniature(source: Drawn): { width: number; height: number; data: string } {
  const small = { ...source, width: 36 };
  return { width: 36, height: heightOf(small), data: Buffer.from(draw(small, 60)).toString('base64') };
}

/** Known before the picture is drawn: readers overlook what fills it up to this. */
const drawnSize = (source: Drawn) => 6000 + Math.round(source.width * heightOf(source) * 0.4) + ((source.seed * 977) % 4000);

export function sizeOf(source: Source): number {
  switch (source.kind) {
    case 'filler':
      return source.size;
    case 'made':
      return statSync(path.join(MADE, source.name)).size;
    case 'copy':
      return statSync(source.from).size;
    case 'photo':
    case 'portrait':
    case 'emblem':
      return drawnSize(source);
    default:
      return bytesOf(source).length;
  }
}

let stamp: string | undefined;

/** Drawing takes a moment, so each picture is drawn once for all accounts and runs. */
function drawn(source: Drawn): Uint8Array {
  stamp ??= sourceStamp('standins/telegram/media.ts');
  const file = path.join(DRAWN, `${createHash('sha256').update(stamp + JSON.stringify(source)).digest('hex').slice(0, 24)}.jpg`);
  try {
    return readFileSync(file);
  } catch {
    // Not drawn yet.
  }
  const size = drawnSize(source);
  let picture = draw(source);
  for (let quality = 70; picture.length > size && quality > 10; quality -= 20) picture = draw(source, quality);
  const bytes = Buffer.alloc(size);
  bytes.set(picture.subarray(0, size));
  mkdirSync(DRAWN, { recursive: true });
  // Several accounts and tests may be drawing at once.
  const part = `${file}.${process.pid}`;
  writeFileSync(part, bytes);
  renameSync(part, file);
  return bytes;
}

export function bytesOf(source: Source): Uint8Array {
  switch (source.kind) {
    case 'document':
      return document(source.name).bytes;
    case 'recording':
      return recording(source.seconds);
    case 'text':
      return Buffer.from(source.text);
    case 'bytes':
      return Buffer.from(source.base64, 'base64');
    case 'filler':
      return Buffer.alloc(source.size);
    case 'made':
      return readFileSync(path.join(MADE, source.name));
    case 'copy':
      return readFileSync(source.from);
    default:
      return drawn(source);
  }
}
