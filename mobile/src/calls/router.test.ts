import { expect, test } from 'vitest';
import type { SystemCallListener } from '../desktop/system-calls';
import { groupCallSystem, SystemCallRouter, type SystemCalls } from './router';

function facility() {
  const log: string[] = [];
  const listeners: SystemCallListener[] = [];
  const say =
    (name: string) =>
    (...values: unknown[]) =>
      void log.push([name, ...values].join(' '));
  const system: SystemCalls = {
    prepare: () => Promise.reject(new Error('not ready')),
    requestPermissions: async () => {},
    incoming: say('incoming'),
    outgoing: say('outgoing'),
    connected: say('connected'),
    ended: say('ended'),
    hangUp: say('hangUp'),
    muted: say('muted'),
    toForeground: say('toForeground'),
    on: (listener) => (listeners.push(listener), () => {}),
  };
  return { system, log, listeners };
}
const heard = () => {
  const events: string[] = [];
  const hear = (name: string) => (uuid: string) => void events.push(`${name} ${uuid}`);
  return { events, listener: { answer: hear('answer'), end: hear('end'), mute: hear('mute') } };
};

test('each owner gets the system events of its own calls, even after their end', () => {
  const { system, listeners } = facility();
  const router = new SystemCallRouter(system);
  const [ours, telegram, gone] = [heard(), heard(), heard()];
  router.for('tsn').on(ours.listener);
  router.for('tg').on(telegram.listener);
  router.for('tsn').on(gone.listener)();
  router.for('tg').incoming('theirs', 'Olena', false);
  router.for('tg').ended('theirs', 'remote');
  expect(listeners).toHaveLength(1);
  listeners[0]!.answer('unknown');
  listeners[0]!.end('theirs');
  expect([ours.events, telegram.events, gone.events]).toEqual([['answer unknown'], ['end theirs'], []]);
});

test('old claims are dropped, but never those of running calls', () => {
  const { system, listeners } = facility();
  const router = new SystemCallRouter(system);
  const telegram = heard();
  router.for('tg').on(telegram.listener);
  router.claim('living', 'tg');
  for (let at = 0; at < 17; at++) {
    router.claim(`call ${at}`, 'tg');
    router.release(`call ${at}`);
  }
  for (const uuid of ['living', 'call 1', 'call 2']) listeners[0]!.end(uuid);
  expect(telegram.events).toEqual(['end living', 'end call 2']);
});

test('a call rings only while the other owner has no call', () => {
  const { system, log } = facility();
  const router = new SystemCallRouter(system);
  expect(router.admit('tg', 'one', true)).toBe(true);
  router.for('tsn').outgoing('ours', 'Boris', false);
  expect([router.admit('tg', 'one', true), router.admit('tg', 'two', false)]).toEqual([false, false]);
  router.for('tsn').hangUp('ours');
  expect([router.active('tsn'), router.admit('tg', 'three', true)]).toEqual([false, true]);
  router.setBusy('tsn', () => true);
  expect(router.admit('tg', 'four', true)).toBe(false);
  expect(log).toEqual(['outgoing ours Boris false', 'ended one declined', 'hangUp ours', 'ended four declined']);
});

test('a group call starts even if the system is not ready, and ends with a hang-up', async () => {
  const { system, log } = facility();
  const group = groupCallSystem(new SystemCallRouter(system).for('tsn'));
  await group.started('one', 'Plans', true);
  group.ended('one');
  expect(log).toEqual(['outgoing one Plans true', 'hangUp one']);
});
