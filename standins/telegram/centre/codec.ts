// Reads and writes the binary format of Telegram's protocol, by the definitions in schema.tl.
import { readFileSync } from 'node:fs';
import { unzipSync } from 'node:zlib';

/** A value of the protocol. schema.tl defines its members; a record has the name of its constructor in "_". */
// oxlint-disable-next-line typescript/no-explicit-any
export type Value = any;

interface Field {
  key: string;
  flags?: string;
  bit?: string;
  kind: string;
}
interface Definition {
  name: string;
  id: number;
  type: string;
  fields: Field[];
}

const byId = new Map<number, Definition>();
const byName = new Map<string, Definition>();
for (const line of readFileSync(new URL('schema.tl', import.meta.url), 'utf8').split('\n')) {
  const [, name, id, members, type] = /^([\w.]+)#([0-9a-f]+)(?: \{X:Type\})?(.*) = ([\w.<>]+);$/.exec(line) ?? [];
  if (!name || !type) continue;
  const found = (members ?? '').matchAll(/(?<key>\w+):((?<flags>\w+)\.(?<bit>\d+)\?)?(?<kind>\S+)/g);
  const definition = { name, id: parseInt(id ?? '', 16), type, fields: Array.from(found, ({ groups }) => groups as unknown as Field) };
  byId.set(definition.id, definition);
  byName.set(name, definition);
}

/** The type of the answer to a request. */
export const answerType = (name: string): string => byName.get(name)!.type;

const VECTOR = 0x1cb5c415;
const YES = 0x997275b5;
const NO = 0xbc799737;
const FIXED: Partial<Record<string, number>> = { int128: 16, int256: 32 };
const inner = (kind: string) => /^[Vv]ector<(.*)>$/.exec(kind)?.[1];

export class Reader {
  private at = 0;

  constructor(private readonly bytes: Buffer) {}

  private take(size: number): Buffer {
    if (this.at + size > this.bytes.length) throw new Error('The message ends too early');
    return this.bytes.subarray(this.at, (this.at += size));
  }
  private int = () => this.take(4).readInt32LE();
  private id = () => this.take(4).readUInt32LE();

  /** Returns a number if it is exact, otherwise a bigint. */
  private long(): number | bigint {
    const value = this.take(8).readBigInt64LE();
    return Number.isSafeInteger(Number(value)) ? Number(value) : value;
  }

  private data(): Buffer {
    let size = this.take(1)[0]!;
    const head = size === 254 ? 4 : 1;
    if (head === 4) size = this.take(3).readUIntLE(0, 3);
    const bytes = this.take(size);
    this.take(-(head + size) & 3);
    return bytes;
  }

  read(kind = 'Object'): Value {
    if (kind === 'int' || kind === '#') return this.int();
    if (kind === 'long') return this.long();
    if (kind === 'double') return this.take(8).readDoubleLE();
    if (kind === 'string') return String(this.data());
    if (kind === 'bytes') return this.data();
    if (kind === 'sized') return this.take(this.int());
    if (kind === 'true') return true;
    if (kind === 'Bool') return this.id() === YES;
    const size = FIXED[kind];
    if (size) return this.take(size);
    const item = inner(kind);
    if (item) {
      if (kind.startsWith('V')) this.id();
      return Array.from({ length: this.int() }, () => this.read(item));
    }
    const bare = byName.get(kind);
    if (bare) return this.members(bare);
    const id = this.id();
    const definition = byId.get(id);
    if (!definition) throw new Error(`schema.tl lacks #${id.toString(16)}`);
    const object = this.members(definition);
    return object._ === 'gzip_packed' ? new Reader(unzipSync(object.packed_data)).read() : object;
  }

  private members({ name, fields }: Definition): Value {
    const object: Value = { _: name };
    for (const { key, flags, bit, kind } of fields) if (!flags || (object[flags] >> Number(bit)) & 1) object[key] = this.read(kind);
    return object;
  }
}

const int = (value = 0) => Buffer.from(Uint32Array.of(value).buffer);
const long = (value: number | bigint = 0) => Buffer.from(BigInt64Array.of(BigInt(value)).buffer);
const double = (value = 0) => Buffer.from(Float64Array.of(value).buffer);
const data = (value: string | Buffer = '') => {
  const bytes = Buffer.from(value as string);
  const head = bytes.length < 254 ? Buffer.of(bytes.length) : int(bytes.length * 256 + 254);
  return Buffer.concat([head, bytes, Buffer.alloc(-(head.length + bytes.length) & 3)]);
};

/** Missing numbers, strings and lists become zero or empty. A record needs "_" only if its type has several constructors. */
export function encode(kind: string, value: Value): Buffer {
  if (kind === 'int') return int(value);
  if (kind === 'long') return long(value);
  if (kind === 'double') return double(value);
  if (kind === 'string' || kind === 'bytes') return data(value);
  if (kind === 'rest' || FIXED[kind]) return value;
  if (kind === 'sized') return Buffer.concat([int(value.length), value]);
  if (kind === 'true') return Buffer.alloc(0);
  if (kind === 'Bool') return int(value ? YES : NO);
  const item = inner(kind);
  if (item) {
    const items: Value[] = value ?? [];
    const head = kind.startsWith('V') ? [int(VECTOR)] : [];
    return Buffer.concat([...head, int(items.length), ...items.map((each) => encode(item, each))]);
  }
  return record(kind, value);
}

function record(kind: string, value: Value): Buffer {
  if (value?._ && !byName.has(value._)) throw new Error(`schema.tl lacks ${value._}`);
  const bare = byName.get(kind);
  const definition = bare ?? byName.get(value?._) ?? [...byName.values()].find(({ type }) => type === kind);
  if (!value || !definition || (kind !== 'Object' && !bare && definition.type !== kind))
    throw new Error(`${value?._ ?? value} is no ${kind}`);
  const { name, id, fields } = definition;
  const stray = Object.keys(value).find((key) => key !== '_' && !fields.some((field) => field.key === key));
  if (stray) throw new Error(`${name} has no ${stray}`);
  const present = ({ key, flags }: Field) => !flags || (value[key] !== undefined && value[key] !== false);
  const bits = (of: string) =>
    fields.reduce((sum, field) => (field.flags === of && present(field) ? sum | (1 << Number(field.bit)) : sum), 0);
  const parts = fields.filter(present).map(({ key, kind: of }) => (of === '#' ? int(bits(key)) : encode(of, value[key])));
  return Buffer.concat([...(bare ? [] : [int(id)]), ...parts]);
}
