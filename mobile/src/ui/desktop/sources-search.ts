import { rowTitle, type ConversationRow, type Folder } from '../../chats';
import type { SourceRow } from './sources';

/** Texts that a reader takes for the same: upper and lower case, and the three signs that people type as an apostrophe. */
export const folded = (text: string): string => text.toLowerCase().replace(/['\u2019\u02BC]/g, "'");

/** Folding thousands of titles at each key would be felt. */
const known = new WeakMap<object, string>();

function once(record: object, text: () => string): string {
  const old = known.get(record);
  if (old !== undefined) return old;
  const made = folded(text());
  known.set(record, made);
  return made;
}

function teamText(row: ConversationRow): string {
  // A line break, which no query holds, keeps a match from running over both.
  const text = () => `${rowTitle(row)}\n${row.peer?.login ?? ''}`;
  // The saved messages are named by the interface language.
  return row.saved ? folded(text()) : once(row, text);
}

const textOf = (row: SourceRow): string => (row.source === 'tsn' ? teamText(row.row) : once(row.row, () => row.row.title));

/** Keeps what the search finds; an empty one finds everything. */
export function search(rows: readonly SourceRow[], query: string): readonly SourceRow[] {
  const wanted = folded(query.trim());
  return wanted ? rows.filter((row) => textOf(row).includes(wanted)) : rows;
}

/** The team's chats that the search finds, in whatever folder; without a search those of the folder. */
export function filterRows(
  rows: readonly ConversationRow[],
  { query, folder }: { query: string; folder: Folder | null },
): readonly ConversationRow[] {
  const wanted = folded(query.trim());
  if (wanted) return rows.filter((row) => teamText(row).includes(wanted));
  if (!folder) return rows;
  const chosen = new Set(folder.conversation_ids);
  return rows.filter(({ id }) => chosen.has(id));
}
