/*
 * Checks requests against a table of TDLib's types before they are handled. checkRequest makes
 * sure that the request exists, then checkValue walks down through its members, carrying a path
 * such as getChatHistory.limit for the error message. The first mistake ends the walk with a
 * Refusal of code 400.
 */
import type * as td from '../../mobile/src/tg-core/td';
import table from './td-requests-1.8.67.json' with { type: 'json' };
import { Refusal } from './refusal';

export type Name = td.Request['@type'];
export type Ask<K extends Name> = Extract<td.Request, { '@type': K }>;

/** For each record its members with their types, and for each class its records. */
const KINDS = table as unknown as Readonly<Record<string, Readonly<Record<string, string>> | readonly string[]>>;
/**
 * In the table a class is a list of record names, and a record is an object of members.
 */
const isClass = (kind: unknown): kind is readonly string[] => Array.isArray(kind);

const PLAIN: Readonly<Record<string, (value: unknown) => boolean>> = {
  bool: (value) => typeof value === 'boolean',
  int: Number.isInteger,
  // 64-bit numbers may come as strings, because a JavaScript number can't hold them all exactly.
  // "-5" passes, "5x" doesn't.
  long: (value) => Number.isInteger(value) || (typeof value === 'string' && /^-?\d+$/.test(value)),
  double: (value) => typeof value === 'number',
  string: (value) => typeof value === 'string',
  bytes: (value) => typeof value === 'string',
};

const wrong = (place: string, why: string) => new Refusal(400, `Simulation: ${place} ${why}`);

function checkValue(value: unknown, kind: string, place: string): void {
  // Null stands for an absent value and fits any type, as in `source: null` of viewMessages.
  if (value === null) return;
  // The greedy match takes off one layer at a time: vector<vector<int>> leaves vector<int>, and a
  // bad item is reported at a place like rows[0][1].
  const [, item] = /^vector<(.*)>$/.exec(kind) ?? [];
  if (item) {
    if (!Array.isArray(value)) throw wrong(place, `wants ${kind}`);
    for (const [index, one] of value.entries()) checkValue(one, item, `${place}[${index}]`);
    return;
  }
  const plain = PLAIN[kind];
  if (plain) {
    if (!plain(value)) throw wrong(place, `wants ${kind}, not ${JSON.stringify(value)}`);
    return;
  }
  const type = (value as { '@type'?: string })['@type'] ?? '';
  const allowed = KINDS[kind];
  // A class accepts any of its records, a record type only itself.
  if (isClass(allowed) ? !allowed.includes(type) : type !== kind) throw wrong(place, `wants ${kind}, not ${type || JSON.stringify(value)}`);
  const members = KINDS[type] as Readonly<Record<string, string>>;
  // Only members that are present are visited, so a missing one is not reported.
  for (const [name, one] of Object.entries(value as object)) {
    if (name === '@type') continue;
    const wanted = members[name];
    if (!wanted) throw wrong(type, `has no field ${name}`);
    checkValue(one, wanted, `${place}.${name}`);
  }
}

/** Throws for unknown members and wrong types. The real TDLib ignores them, so such mistakes show only here. */
export function checkRequest(request: object): asserts request is td.Request {
  const type = (request as { '@type'?: unknown })['@type'];
  if (typeof type !== 'string' || !(KINDS['Request'] as readonly string[]).includes(type))
    throw new Refusal(400, `Failed to parse JSON object as TDLib request: Unknown class "${String(type)}"`);
  // 'Request' is itself a class in the table, so the request is checked like any nested value,
  // with its own type as the start of the path.
  checkValue(request, 'Request', type);
}
