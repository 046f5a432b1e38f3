// The binary format of the bridge. A message is one frame: the length of its JSON header, the header, then the bytes of all buffers in it.
// Large buffers follow in slices, each in a frame of its own: sending them in one piece would block the page. Both functions are also
// injected into the page as source text, so they can use nothing from outside themselves.

/** Encodes a message as frames. Large buffers are copied first, unless `passing` has them: those are copies already. */
export function pack(value: unknown, passing?: WeakSet<object>): Uint8Array<ArrayBuffer>[] {
  const SLICE = 256 * 1024;
  const slices: Uint8Array<ArrayBuffer>[] = [];
  const parts: Uint8Array[] = [];
  const walk = (v: unknown): unknown => {
    if (v === undefined) return { $: 'undefined' };
    if (typeof v === 'number' && !Number.isFinite(v)) return { $: 'number', v: String(v) };
    if (typeof v === 'function' || typeof v === 'symbol') throw new Error('An object could not be cloned.');
    if (typeof v === 'bigint') return { $: 'bigint', v: String(v) };
    if (typeof v !== 'object' || v === null) return v;
    if (v instanceof ArrayBuffer || ArrayBuffer.isView(v)) {
      const bytes = v instanceof ArrayBuffer ? new Uint8Array(v) : new Uint8Array(v.buffer, v.byteOffset, v.byteLength);
      const follows = bytes.length > SLICE;
      if (follows) {
        const copy = passing?.delete(v) ? (bytes as Uint8Array<ArrayBuffer>) : bytes.slice();
        for (let at = 0; at < copy.length; at += SLICE) slices.push(copy.subarray(at, at + SLICE));
      } else parts.push(bytes);
      return { $: v instanceof ArrayBuffer ? 'ArrayBuffer' : 'Uint8Array', n: bytes.length, follows };
    }
    if (v instanceof Error) return { $: 'Error', v: v.message };
    if (v instanceof Date) return { $: 'Date', v: v.getTime() };
    if (v instanceof Map || v instanceof Set || v instanceof Promise) throw new Error(`The stand-in carries no ${v.constructor.name}.`);
    if (Array.isArray(v)) return v.map(walk);
    const record = Object.fromEntries(Object.entries(v).map(([key, item]) => [key, walk(item)]));
    return '$' in record ? { $: 'object', v: record } : record;
  };
  const head = new TextEncoder().encode(JSON.stringify(walk(value)));
  const frame = new Uint8Array(4 + head.length + parts.reduce((sum, part) => sum + part.length, 0));
  new DataView(frame.buffer).setUint32(0, head.length);
  frame.set(head, 4);
  let at = 4 + head.length;
  for (const part of parts) {
    frame.set(part, at);
    at += part.length;
  }
  return [frame, ...slices];
}

/** Decodes the frames of one socket, and calls `take` with each complete message. Adds its large buffers to `passing`. */
export function unpacker<T>(take: (message: T) => void, passing?: WeakSet<object>): (frame: Uint8Array) => void {
  /** The parts of large buffers that haven't arrived yet. */
  const gaps: Uint8Array[] = [];
  let unread: Uint8Array;
  let message: unknown;
  const plain = (v: object): unknown => Object.fromEntries(Object.entries(v).map(([key, item]) => [key, walk(item)]));
  const walk = (v: unknown): unknown => {
    if (typeof v !== 'object' || v === null) return v;
    if (Array.isArray(v)) return v.map(walk);
    const special = v as { $?: string; v?: unknown; n: number; follows?: boolean };
    switch (special.$) {
      case undefined:
        return plain(v);
      case 'undefined':
        return undefined;
      case 'number':
        return Number(special.v);
      case 'bigint':
        return BigInt(special.v as string);
      case 'Error':
        return new Error(special.v as string);
      case 'Date':
        return new Date(special.v as number);
      case 'object':
        return plain(special.v as object);
      default: {
        const bytes = new Uint8Array(special.n);
        const made = special.$ === 'ArrayBuffer' ? bytes.buffer : bytes;
        if (special.follows) {
          gaps.push(bytes);
          passing?.add(made);
        } else {
          bytes.set(unread.subarray(0, bytes.length));
          unread = unread.subarray(bytes.length);
        }
        return made;
      }
    }
  };
  return (frame) => {
    const gap = gaps.shift();
    if (gap) {
      gap.set(frame);
      if (frame.length < gap.length) gaps.unshift(gap.subarray(frame.length));
    } else {
      const end = 4 + new DataView(frame.buffer, frame.byteOffset).getUint32(0);
      unread = frame.subarray(end);
      message = walk(JSON.parse(new TextDecoder().decode(frame.subarray(4, end))));
    }
    if (gaps.length > 0) return;
    const whole = message as T;
    message = undefined;
    take(whole);
  };
}
