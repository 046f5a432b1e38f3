import { buildRow, type BuiltRow, type RowSources, type TgChatRow } from './chat-row';
import type * as td from './td';

const before = (one: BuiltRow, other: BuiltRow): boolean => (one.order === other.order ? one.place < other.place : one.order > other.order);

/** Merges two sorted lists. */
function merge(one: readonly BuiltRow[], other: readonly BuiltRow[]): readonly BuiltRow[] {
  const merged: BuiltRow[] = [];
  let at = 0;
  for (const row of other) {
    while (at < one.length && before(one[at]!, row)) merged.push(one[at++]!);
    merged.push(row);
  }
  while (at < one.length) merged.push(one[at++]!);
  return merged;
}

/** The sorted rows of one chat list. A change rebuilds only the changed rows, however long the list is. */
export class ChatList {
  readonly #sources: RowSources;
  readonly #positionOf: (chat: td.chat) => td.chatPosition | undefined;
  readonly #built = new Map<number, BuiltRow>();
  readonly #changed = new Set<number>();
  #all = true;
  #sorted: readonly BuiltRow[] = [];
  #rows: readonly TgChatRow[] = [];

  constructor(sources: RowSources, positionOf: (chat: td.chat) => td.chatPosition | undefined) {
    this.#sources = sources;
    this.#positionOf = positionOf;
  }

  /** Marks a chat as changed. Without an id any chat may have changed, such as by a user's new name. */
  touch(chat?: number): void {
    if (chat === undefined) this.#all = true;
    else this.#changed.add(chat);
  }

  rows(): readonly TgChatRow[] {
    const moved = new Map<number, BuiltRow | undefined>();
    for (const id of this.#all ? this.#sources.chats.keys() : this.#changed) {
      const next = this.#build(id);
      if (next !== this.#built.get(id)) moved.set(id, next);
    }
    this.#all = false;
    this.#changed.clear();
    if (moved.size === 0) return this.#rows;
    const fresh: BuiltRow[] = [];
    for (const [id, row] of moved) {
      if (row) {
        this.#built.set(id, row);
        fresh.push(row);
      } else this.#built.delete(id);
    }
    const stayed = this.#sorted.filter(({ row }) => !moved.has(row.id));
    this.#sorted = merge(
      stayed,
      fresh.sort((one, other) => (before(one, other) ? -1 : 1)),
    );
    return (this.#rows = this.#sorted.map(({ row }) => row));
  }

  /** Returns the chat's last built row. */
  known(chat: number): BuiltRow | undefined {
    return this.#built.get(chat);
  }

  #build(id: number): BuiltRow | undefined {
    const chat = this.#sources.chats.get(id);
    const position = chat && this.#positionOf(chat);
    return position && position.order !== '0' ? buildRow(chat, position, this.#sources, this.#built.get(id)) : undefined;
  }
}
