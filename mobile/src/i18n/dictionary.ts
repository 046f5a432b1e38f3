/** Texts by key. A placeholder is a colon and the parameter's name: ":name". */
export type Dictionary = Readonly<Record<string, string>>;

/** The same keys in another language: a missing one doesn't compile. */
export type Translation<English> = Readonly<Record<keyof English, string>>;

type Letter<Character extends string> = Lowercase<Character> extends Uppercase<Character> ? (Character extends '_' ? true : false) : true;

/** The placeholder's name at the beginning of a text. */
type Name<Text extends string, Read extends string = ''> = Text extends `${infer Character}${infer Rest}`
  ? Letter<Character> extends true
    ? Name<Rest, `${Read}${Character}`>
    : Read
  : Read;

/** The names of all placeholders of a text. */
export type Placeholders<Text extends string> = Text extends `${string}:${infer Rest}`
  ? Exclude<Name<Rest>, ''> | Placeholders<Rest>
  : never;

type All<Parts> = Parts extends readonly [infer First, ...infer Rest] ? First & All<Rest> : unknown;

/**
 * Merges the parts into one table. Without a prototype it is a hash table from the start: spreading them into an object takes ten times as
 * long.
 */
export const merge = <Parts extends readonly Dictionary[]>(...parts: Parts): All<Parts> => Object.assign(Object.create(null), ...parts);
