import { malformed } from './refusal';

interface RequestedField {
  limit: number;
  fields: RequestedFields | null;
}
type RequestedFields = Map<string, RequestedField>;

/** Parses a list such as `id,messages.limit(1){id,from}`. */
function parse(text: string): RequestedFields {
  let at = 0;
  const level = (): RequestedFields => {
    const wishes: RequestedFields = new Map();
    for (;;) {
      const [whole = '', name = '', limit] = /^(\w+)(?:\.limit\((\d+)\))?/.exec(text.slice(at)) ?? [];
      if (name === '') throw malformed('fields');
      at += whole.length;
      const wish: RequestedField = { limit: Number(limit ?? Number.POSITIVE_INFINITY), fields: null };
      if (text[at] === '{') {
        at++;
        wish.fields = level();
        if (text[at++] !== '}') throw malformed('fields');
      }
      wishes.set(name, wish);
      if (text[at] !== ',') return wishes;
      at++;
    }
  };
  const wishes = level();
  if (at !== text.length) throw malformed('fields');
  return wishes;
}

type Value = Record<string, unknown>;

function pick(record: Value, wishes: RequestedFields): Value {
  const picked: Value = {};
  for (const [name, { limit, fields }] of wishes) {
    // An unknown field is refused; a known one without a value is left out.
    if (!Object.hasOwn(record, name)) throw malformed(`nonexistent field (${name})`);
    const value = record[name] as { data?: Value[] } | undefined;
    if (value === undefined) continue;
    const list = value.data?.slice(0, limit);
    picked[name] = list ? { data: fields ? list.map((entry) => pick(entry, fields)) : list } : value;
  }
  return picked;
}

/** Returns a function that reduces a record to the requested fields. */
export function picker(fields: string): (record: object) => Value {
  const wishes = parse(fields);
  return (record) => pick(record as Value, wishes);
}
