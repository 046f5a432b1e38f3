/* Telegram needs voice messages as Opus in an Ogg file. The browser records Opus in a WebM file, so only the container is converted. */

const ID = {
  segment: 0x18538067,
  cluster: 0x1f43b675,
  tracks: 0x1654ae6b,
  track: 0xae,
  group: 0xa0,
  private: 0x63a2,
  simple: 0xa3,
  block: 0xa1,
};
const CONTAINERS: readonly number[] = [ID.segment, ID.cluster, ID.tracks, ID.track, ID.group];
/** The header of a block: one byte for its track, two for its time, one for its flags. */
const BLOCK_HEAD = 4;

/** Reads a number whose first byte tells its length. An id includes the bits that mark the length, a size doesn't. */
function vint(bytes: Uint8Array, at: number, keepMark: boolean): { value: number; next: number } {
  const length = Math.clz32(bytes[at] ?? 0) - 23;
  if (length > 8) throw new Error('not WebM');
  let value = keepMark ? bytes[at]! : bytes[at]! & (0xff >> length);
  let allOnes = value === 0xff >> length;
  for (let n = 1; n < length; n++) {
    const byte = bytes[at + n] ?? 0;
    allOnes &&= byte === 0xff;
    value = value * 256 + byte;
  }
  // All ones mean an unknown size: the browser writes the file while it is still recording.
  return { value: !keepMark && allOnes ? Infinity : value, next: at + length };
}

/** Returns the header of the Opus stream and its packets. */
export function opusIn(webm: Uint8Array): { head: Uint8Array | null; packets: Uint8Array[] } {
  let head: Uint8Array | null = null;
  const packets: Uint8Array[] = [];
  for (let at = 0; at < webm.length;) {
    const id = vint(webm, at, true);
    const size = vint(webm, id.next, false);
    at = size.next;
    // Containers have no end marker, so just continue with their first child.
    if (CONTAINERS.includes(id.value)) continue;
    const content = webm.subarray(at, at + size.value);
    if (id.value === ID.private) head = content;
    if (id.value === ID.simple || id.value === ID.block) packets.push(content.subarray(BLOCK_HEAD));
    at += size.value;
  }
  return { head, packets };
}

/** Returns the number of samples in a packet at 48 kHz. Its first bytes tell that. */
export function samplesOf(packet: Uint8Array): number {
  const [toc = 0, count = 0] = packet;
  const config = toc >> 3;
  const frame =
    config < 12 ? [480, 960, 1920, 2880][config & 3]! : config < 16 ? [480, 960][config & 1]! : [120, 240, 480, 960][config & 3]!;
  const frames = [1, 2, 2, count & 63][toc & 3]!;
  return frame * frames;
}

const CRC = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte << 24;
  for (let bit = 0; bit < 8; bit++) value = (value << 1) ^ (value < 0 ? 0x04c11db7 : 0);
  return value >>> 0;
});

function checksum(page: Uint8Array): number {
  let value = 0;
  for (const byte of page) value = ((value << 8) ^ CRC[((value >>> 24) ^ byte) & 255]!) >>> 0;
  return value;
}

const FIRST = 2;
const LAST = 4;
const MAX_SEGMENTS = 255;

/** The length of a packet in Ogg's format: 255 for each full segment, then the length of the last one, which ends the packet. */
const lacing = ({ length }: Uint8Array): number[] => [...Array<number>(Math.floor(length / 255)).fill(255), length % 255];

function page(packets: readonly Uint8Array[], number: number, samples: number, flags: number): Uint8Array {
  const segments = packets.flatMap(lacing);
  const bytes = new Uint8Array(27 + segments.length + packets.reduce((sum, { length }) => sum + length, 0));
  const view = new DataView(bytes.buffer);
  bytes.set(new TextEncoder().encode('OggS'));
  bytes[5] = flags;
  view.setBigUint64(6, BigInt(samples), true);
  view.setUint32(14, 1, true);
  view.setUint32(18, number, true);
  bytes[26] = segments.length;
  bytes.set(segments, 27);
  let at = 27 + segments.length;
  for (const packet of packets) {
    bytes.set(packet, at);
    at += packet.length;
  }
  view.setUint32(22, checksum(bytes), true);
  return bytes;
}

const MONO_HEAD = Uint8Array.from([...new TextEncoder().encode('OpusHead'), 1, 1, 0, 0, 0x80, 0xbb, 0, 0, 0, 0, 0]);
const TAGS = Uint8Array.from([...new TextEncoder().encode('OpusTags'), 0, 0, 0, 0, 0, 0, 0, 0]);

/** Converts a WebM recording to Ogg without encoding the sound again. */
export function oggFromWebm(webm: Uint8Array): Uint8Array<ArrayBuffer> {
  const { head, packets } = opusIn(webm);
  if (packets.length === 0) throw new Error('nothing was recorded');
  const pages = [page([head ?? MONO_HEAD], 0, 0, FIRST), page([TAGS], 1, 0, 0)];
  let samples = 0;
  let waiting: Uint8Array[] = [];
  let segments = 0;
  for (const [at, packet] of packets.entries()) {
    waiting.push(packet);
    segments += lacing(packet).length;
    samples += samplesOf(packet);
    const next = packets[at + 1];
    if (next && segments + lacing(next).length <= MAX_SEGMENTS) continue;
    pages.push(page(waiting, pages.length, samples, next ? 0 : LAST));
    waiting = [];
    segments = 0;
  }
  const ogg = new Uint8Array(pages.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const one of pages) {
    ogg.set(one, at);
    at += one.length;
  }
  return ogg;
}
