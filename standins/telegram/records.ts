// Creates TDLib's records: `make('user', { id: 1 })` returns a complete user.
import { readFileSync } from 'node:fs';
import type * as td from '../../mobile/src/tg-core/td';

interface Tagged {
  '@type': string;
}
type Items<T> = T extends readonly (infer Item)[] ? Items<Item> : T;
/** The records that are members of the records in T. */
type Inner<T> = T extends Tagged ? Extract<Items<T[keyof T]>, Tagged> : never;
type Level1 = td.AnyUpdate | td.Results[keyof td.Results];
type Level2 = Level1 | Inner<Level1>;
type Level3 = Level2 | Inner<Level2>;
type Level4 = Level3 | Inner<Level3>;
type Level5 = Level4 | Inner<Level4>;
type Level6 = Level5 | Inner<Level5>;
type Level7 = Level6 | Inner<Level6>;
type Level8 = Level7 | Inner<Level7>;
type Sent = Level8 | Inner<Level8>;
/** Every record that TDLib sends, by its type. */
export type Records = { [One in Sent as One['@type']]: One };
export type Part<K extends keyof Records> = Partial<Omit<Records[K], '@type'>>;

interface Field {
  optional: boolean;
  kind: string;
}
const fields = new Map<string, ReadonlyMap<string, Field>>();
/** The record types of each class, such as all contents of "MessageContent". */
export const CLASSES = new Map<string, readonly string[]>();

// The page's own declarations define which records there are. The stand-ins run from the repository's root.
for (const line of readFileSync('mobile/src/tg-core/td.ts', 'utf8').split('\n')) {
  const [, type, body = ''] = /^export interface (\w+) \{ '@type': '\w+'(?:; (.*))? \}$/.exec(line) ?? [];
  if (type) {
    const parts = body.split('; ').filter(Boolean);
    fields.set(
      type,
      new Map(
        parts.map((field) => {
          const [, name = '', optional, kind = ''] = /^(\w+)(\??): (.*)$/.exec(field)!;
          return [name, { optional: optional === '?', kind }];
        }),
      ),
    );
  }
  const [, name, members = ''] = /^export type (\w+) = (.*)$/.exec(line) ?? [];
  if (name) CLASSES.set(name, members.split(' | '));
}

/** Every kind of message content, in the order of its declaration. */
export const CONTENT_TYPES = CLASSES.get('MessageContent') as readonly td.MessageContent['@type'][];

// 64-bit numbers are sent as strings. Most are recognised by their name, the others by their name and record.
const DECIMAL =
  /^(order|chat_instance|cloud_project_number|cryptocurrency_amount|(.*_)?custom_emoji(_sticker_set)?_id|(effect|game|inline_query|(web_app_)?launch|media_album|notification_sound|query|regular_gift|set|sound|sticker|sticker_set|story_sound|upgraded_gift)_id)$/;
const DECIMAL_IN: Readonly<Record<string, RegExp>> = {
  id: /^(alternativeVideo|background|callServer|chatPhoto|game|gift|poll|profilePhoto|session|sticker|stickerSet|stickerSetInfo|upgradedGift|upgradedGiftColors)$/,
  value: /^optionValueInteger$/,
  unique_id: /^(call|messageCall|messageGroupCall)$/,
};

function emptyValue(type: string, name: string, kind: string): unknown {
  if (kind.endsWith('[]')) return [];
  if (kind === 'string') return DECIMAL.test(name) || DECIMAL_IN[name]?.test(type) ? '0' : '';
  if (kind === 'number') return 0;
  if (kind === 'boolean') return false;
  return make((CLASSES.get(kind) ?? [kind])[0] as keyof Records);
}

/** Creates a complete record from some of its members. The others get the empty values that TDLib sends. Unknown members throw an error. */
export function make<K extends keyof Records>(type: K, part: Part<K> = {}): Records[K] {
  const known = fields.get(type);
  if (!known) throw new Error(`There is no record ${type}`);
  const made: Record<string, unknown> = { '@type': type };
  for (const [name, { optional, kind }] of known) {
    const given = (part as Record<string, unknown>)[name];
    if (given !== undefined) made[name] = given;
    else if (!optional) made[name] = emptyValue(type, name, kind);
  }
  for (const name in part) if (name !== '@type' && !known.has(name)) throw new Error(`${type} has no field ${name}`);
  return made as unknown as Records[K];
}
export const ok = make('ok');
