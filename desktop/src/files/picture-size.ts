// Reads the pixel sizes of GIF and WebP pictures, which Electron's decoder doesn't know.

export interface Size {
  width: number;
  height: number;
}

const read24 = (bytes: Buffer, at: number) => bytes.readUIntLE(at, 3);

/** The size in the first 30 bytes of a GIF or WebP picture. */
export function sizeFromHeader(bytes: Buffer): Size | null {
  const text = bytes.toString('latin1', 0, 16);
  if (bytes.length < 30) return null;
  if (/^GIF8[79]a/.test(text)) return { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) };
  if (!/^RIFF.{4}WEBP/s.test(text)) return null;
  switch (text.slice(12)) {
    case 'VP8 ':
      return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
    case 'VP8L': {
      const bits = bytes.readUInt32LE(21);
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
    }
    case 'VP8X':
      return { width: read24(bytes, 24) + 1, height: read24(bytes, 27) + 1 };
    default:
      return null;
  }
}
