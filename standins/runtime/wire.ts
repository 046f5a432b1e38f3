// One message is one binary frame: the length of its JSON head, the head, then the bytes of every buffer in it.
// Both functions also run in the page, as text: they may use nothing outside themselves.

export function pack(value: unknown): Uint8Array<ArrayBuffer> {
  const parts: Uint8Array[] = [];
  const walk = (v: unknown): unknown => {
    if (v === undefined) return { $: 'undefined' };
    if (typeof v === 'number' && !Number.isFinite(v)) return { $: 'number', v: String(v) };
    if (typeof v === 'function' || typeof v === 'symbol') throw new Error('An object could not be cloned.');
    if (typeof v === 'bigint') return { $: 'bigint', v: String(v) };
    if (typeof v !== 'object' || v === null) return v;
    if (v instanceof ArrayBuffer || ArrayBuffer.isView(v)) {
      const bytes = v instanceof ArrayBuffer ? new Uint8Array(v) : new Uint8Array(v.buffer, v.byteOffset, v.byteLength);
      parts.push(bytes);
      return { $: v instanceof ArrayBuffer ? 'ArrayBuffer' : 'Uint8Array', n: bytes.length };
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
  return frame;
}

export function unpack(frame: Uint8Array): unknown {
  const length = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
  let at = 4 + length;
  const plain = (v: object): unknown => Object.fromEntries(Object.entries(v).map(([key, item]) => [key, walk(item)]));
  const walk = (v: unknown): unknown => {
    if (typeof v !== 'object' || v === null) return v;
    if (Array.isArray(v)) return v.map(walk);
    const special = v as { $?: string; v?: unknown; n?: number };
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
        const bytes = new Uint8Array(frame.subarray(at, at + (special.n ?? 0)));
        at += bytes.length;
        return special.$ === 'ArrayBuffer' ? bytes.buffer : bytes;
      }
    }
  };
  return walk(JSON.parse(new TextDecoder().decode(frame.subarray(4, 4 + length))));
}
