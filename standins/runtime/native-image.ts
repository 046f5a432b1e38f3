// Electron's `nativeImage`. Only the size is read, from the file's header.
import fs from 'node:fs';

type Size = { width: number; height: number };

function jpegSize(bytes: Buffer): Size | null {
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1]!;
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker))
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
  }
  return null;
}

/** Reads only PNG and JPEG, as Electron does. Any other file gives an empty image. */
function sizeOf(bytes: Buffer): Size | null {
  if (bytes.length > 24 && bytes.toString('latin1', 1, 4) === 'PNG')
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  return bytes.length > 4 && bytes[0] === 0xff && bytes[1] === 0xd8 ? jpegSize(bytes) : null;
}

export class NativeImage {
  constructor(
    private size: Size | null,
    readonly file: string = '',
  ) {}
  isEmpty(): boolean {
    return !this.size;
  }
  getSize(): Size {
    return this.size ?? { width: 0, height: 0 };
  }
  addRepresentation({ buffer, scaleFactor = 1 }: { buffer?: Buffer; scaleFactor?: number }): void {
    const size = buffer && sizeOf(buffer);
    if (size && !this.size) this.size = { width: size.width / scaleFactor, height: size.height / scaleFactor };
  }
  setTemplateImage(): void {}
}

export const nativeImage = {
  createEmpty: (): NativeImage => new NativeImage(null),
  createFromBuffer: (buffer: Buffer): NativeImage => new NativeImage(sizeOf(buffer)),
  createFromPath: (file: string): NativeImage => new NativeImage(fs.existsSync(file) ? sizeOf(fs.readFileSync(file)) : null, file),
};
