/** Sample files of the kinds that users have. */
import { readFileSync } from 'node:fs';
import { photograph, type SceneName } from '../../standins/site/demo/scenes';

export const MAX_BYTES = 25 * 1024 * 1024;

export const photo = (scene: SceneName, seed = 1): Buffer => Buffer.from(photograph(scene, seed).jpeg());

/** Returns the photo as a phone stores an upright one: lying on its side, with an EXIF flag that turns it 90° clockwise. */
export function turned(jpeg: Buffer): Buffer {
  const exif = Buffer.from('ffe10022 457869660000 4d4d002a00000008 0001 011200030000000100060000 00000000'.replaceAll(' ', ''), 'hex');
  return Buffer.concat([jpeg.subarray(0, 2), exif, jpeg.subarray(2)]);
}

/** Returns the same picture with another size in its header. */
export function claiming(jpeg: Buffer, width: number, height: number): Buffer {
  const forged = Buffer.from(jpeg);
  const frame = forged.indexOf(Buffer.from('ffc00011', 'hex'));
  forged.writeUInt16BE(height, frame + 5);
  forged.writeUInt16BE(width, frame + 7);
  return forged;
}

/**
 * Returns a ten-second video of 160 × 90 pixels, padded to this size. The frames are at the very end, so only a player that can seek finds
 * them quickly.
 */
export function video(size: number): Buffer {
  // Tests and benchmarks run in the project's root folder.
  const clip = readFileSync('tests/attachments/clip.mp4');
  const gap = Buffer.alloc(size - clip.length);
  gap.writeUInt32BE(gap.length);
  gap.write('free', 4);
  const offsets = clip.indexOf('stco') + 12;
  for (let chunk = 0; chunk < clip.readUInt32BE(offsets - 4); chunk++)
    clip.writeUInt32BE(clip.readUInt32BE(offsets + 4 * chunk) + gap.length, offsets + 4 * chunk);
  const frames = clip.indexOf('mdat') - 4;
  return Buffer.concat([clip.subarray(0, frames), gap, clip.subarray(frames)]);
}
