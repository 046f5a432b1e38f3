// Creates the bytes of all simulated files, most of them drawn in code.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { document, recording } from '../site/demo/documents';
import type { Picture } from '../site/demo/picture';
import { type Look, drawPortrait } from '../site/demo/portraits';
import { type SceneName, drawEmblem, photograph } from '../site/demo/scenes';
import { sourceHash } from '../site/demo/source-hash';

/** Describes how to create a file's bytes. This is plain data, so that it can be stored with the account. */
export type Source =
  | { kind: 'photo'; scene: SceneName; seed: number; width: number }
  | { kind: 'portrait'; look: Look; seed: number; width: number }
  | { kind: 'emblem'; scene: SceneName; seed: number; width: number }
  | { kind: 'document'; name: string }
  | { kind: 'recording'; seconds: number }
  | { kind: 'text'; text: string }
  | { kind: 'bytes'; base64: string }
  | { kind: 'filler'; size: number }
  /** A prepared file in the folder `made`. */
  | { kind: 'made'; name: string }
  /** A copy of a file on this computer, such as one that the user has sent. */
  | { kind: 'copy'; from: string };

type Drawn = Extract<Source, { width: number }>;

// The stand-ins run from the repository's root.
const MADE = 'standins/telegram/made';
const DRAWN = path.join('.cache', 'telegram');

const heightOf = ({ kind, width }: Drawn) => (kind === 'photo' ? Math.round(width / 1.5) : width);

function draw(source: Drawn): Picture {
  if (source.kind === 'portrait') return drawPortrait(source.look, source.seed, source.width);
  if (source.kind === 'emblem') return drawEmblem(source.scene, source.seed, source.width);
  return photograph(source.scene, source.seed, source.width);
}

function png({ width, height, data }: { width: number; height: number; data: Uint8ClampedArray }): Buffer {
  const chunk = (type: string, body: Buffer) => {
    const named = Buffer.concat([Buffer.from(type), body]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(body.length);
    sum.writeUInt32BE(crc32(named));
    return Buffer.concat([length, named, sum]);
  };
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  head.set([8, 6], 8);
  // Each row starts with its filter type: none.
  const rows = Array.from({ length: height }, (_, y) => Buffer.from([0, ...data.subarray(y * width * 4, (y + 1) * width * 4)]));
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([signature, chunk('IHDR', head), chunk('IDAT', deflateSync(Buffer.concat(rows))), chunk('IEND', Buffer.alloc(0))]);
}

const miniatures = new Map<string, { width: number; height: number; data: string }>();

/**
 * A tiny preview to show while the picture loads. Telegram's previews are JPEGs. These are PNGs, which browsers accept as well and which
 * are made a hundred times faster.
 */
export function miniature(source: Drawn): { width: number; height: number; data: string } {
  const small = { ...source, width: 36 };
  const name = JSON.stringify(small);
  const known = miniatures.get(name);
  if (known) return known;
  const [width, height, data] = [36, heightOf(small), draw(small).rgba()];
  const made = { width, height, data: png({ width, height, data }).toString('base64') };
  miniatures.set(name, made);
  return made;
}

/** The size of a picture's file, known before it is drawn. The file is padded to this size, and programs ignore the padding. */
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

/** Drawing is slow, so each picture is cached on disk for all accounts and runs. */
function drawn(source: Drawn): Uint8Array {
  stamp ??= sourceHash('standins/telegram/media.ts');
  const file = path.join(
    DRAWN,
    `${createHash('sha256')
      .update(stamp + JSON.stringify(source))
      .digest('hex')
      .slice(0, 24)}.jpg`,
  );
  try {
    return readFileSync(file);
  } catch {
    // Not in the cache yet.
  }
  const size = drawnSize(source);
  const drawing = draw(source);
  let picture = drawing.jpeg();
  for (let quality = 70; picture.length > size && quality > 10; quality -= 20) picture = drawing.jpeg(quality);
  const bytes = Buffer.alloc(size);
  bytes.set(picture.subarray(0, size));
  mkdirSync(DRAWN, { recursive: true });
  // Written under a temporary name first: several processes may draw the same picture at once.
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
