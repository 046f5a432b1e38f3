/*
 * Checks which message `latestOf` picks for screen readers and how it words it, for feeds that are
 * loading, loaded or without messages of others.
 */
import { expect, it } from 'vitest';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';
import { latestOf } from './message-announcer';

/**
 * Holds only what `latestOf` reads through `nameOf`, hence the cast.
 */
const context = { me: 1, detail: { members: [{ id: 2, name: 'Ann' }] } } as unknown as BubbleContext;
const row = (id: string, sender_id: number, more: Partial<MessageRow> = {}) =>
  ({ id, sender_id, kind: 'text', deleted: false, payload: { t: 'text', text: `Text ${id}` }, ...more }) as MessageRow;
const latest = (messages: readonly MessageRow[], more = false) => latestOf({ messages, more, readBy: {} }, context);

it('announces messages of others to screen readers, even while own messages are pending', () => {
  const waiting = row('out:1', 1, { onItsWay: 'pending' });
  // While the chat is loading, no message counts as new.
  expect([latest([], true), latest([waiting], true), latestOf({ messages: [], more: false, readBy: {} }, null)]).toEqual([
    null,
    null,
    null,
  ]);
  // With `more` false the feed counts as loaded, so the result is an empty announcement instead of
  // null.
  expect(latest([waiting])).toEqual({ key: '', text: '' });
  // Here `more` is true, but the first message isn't on its way, which also counts as loaded. The
  // newer `01b` is skipped as the user's own.
  expect(latest([row('01a', 2), row('01b', 1), waiting], true)).toEqual({ key: '01a', text: 'Ann: Text 01a' });
  expect(latest([row('01a', 2, { deleted: true })])).toEqual({ key: '01a', text: '' });
});
