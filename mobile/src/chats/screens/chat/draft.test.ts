import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createStore } from '../../../core/store';
import { composeBus, waitingTexts } from '../../sending/compose-bus';
import type { Conversation } from '../../conversation/conversation';
import type { MessageRow } from '../../messages/records';
import { Draft } from './draft';

const message = { id: 'm1', payload: { t: 'text', text: 'as it was' } } as MessageRow;
const conversation = { id: 'c1', topic: null, feed: createStore({ messages: [message] }) } as unknown as Conversation;
const caret = { start: 0, end: 0 };

function openDraft() {
  const draft = new Draft(conversation);
  const close = draft.open();
  onTestFinished(close);
  const write = (text: string) => draft.change(text, caret);
  return { draft, close, write, shown: () => [draft.state.get().text, draft.state.get().context?.kind ?? null] };
}

beforeEach(waitingTexts.clear);

const refuse = () => Promise.reject(new Error('refused'));

test('a text that could not be sent comes back with what it answered', async () => {
  const { draft, write, shown } = openDraft();
  draft.reply(message, 'it was');
  write('yes');
  const sending = draft.send(refuse);
  expect(shown()).toEqual(['', null]);
  await expect(sending).rejects.toThrow('refused');
  expect(shown()).toEqual(['yes', 'reply']);
});

test('a failed text never mixes with a newer one, and returns when there is room', async () => {
  const { draft, write, shown } = openDraft();
  write('first');
  const sending = draft.send(refuse);
  write('second');
  await expect(sending).rejects.toThrow();
  expect(shown()).toEqual(['second', null]);
  await draft.send(async () => {});
  expect(shown()).toEqual(['first', null]);
});

test('a text whose chat was left meanwhile waits for the next visit', async () => {
  const { draft, close, write } = openDraft();
  write('on my way');
  const sending = draft.send(refuse);
  close();
  await expect(sending).rejects.toThrow();
  const ofAnotherUser = new Draft({ ...conversation, me: 2 } as Conversation);
  ofAnotherUser.open()();
  expect(ofAnotherUser.state.get().text).toBe('');
  expect(openDraft().shown()).toEqual(['on my way', null]);
});

test('a text that fails when its chat is open again returns at once', async () => {
  const { draft, close, write } = openDraft();
  write('on my way');
  const sending = draft.send(refuse);
  close();
  const again = openDraft();
  await expect(sending).rejects.toThrow();
  expect(again.shown()).toEqual(['on my way', null]);
});

test('editing puts what was being written aside', () => {
  const { draft, write, shown } = openDraft();
  write('half a thought');
  draft.edit(message);
  expect(shown()).toEqual(['as it was', 'edit']);
  draft.clearContext();
  expect(shown()).toEqual(['half a thought', null]);
  draft.edit(message);
  draft.reply(message);
  expect(shown()).toEqual(['half a thought', 'reply']);
});

test('texts arrive in the order in which they were written', async () => {
  const { draft, write } = openDraft();
  const arrived: string[] = [];
  let open = () => {};
  const gate = new Promise<void>((resolve) => (open = resolve));
  write('one');
  const first = draft.send((text) => gate.then(() => arrived.push(text)));
  write('two');
  const second = draft.send(async (text) => arrived.push(text));
  open();
  await Promise.all([first, second]);
  expect(arrived).toEqual(['one', 'two']);
});

test('takes only what is meant for this very conversation', () => {
  const { shown } = openDraft();
  composeBus.reply({ conversation: { ...conversation } as Conversation, messageId: 'm1', quote: null });
  expect(shown()).toEqual(['', null]);
  composeBus.reply({ conversation, messageId: 'm1', quote: null });
  expect(shown()).toEqual(['', 'reply']);
});
