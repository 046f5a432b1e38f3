/**
 * Random delays and another time zone, to find flaky tests: `npm test -- --shake [SEED]`, or for single files `TESSARINE_SHAKE=SEED npx
 * vitest run …`. The delays are between the app, the server and the test.
 */
import { connect, createServer } from 'node:net';
import type { AddressInfo, Socket } from 'node:net';
import { Transform } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { createRandom } from '../standins/site/demo/random.ts';

const MOST_MS = 150;
/** Data that follows within this time belongs to the same message. */
const TOGETHER_MS = 10;

// Offsets from all around the world, with half hours and the daylight saving time of both hemispheres.
const ZONES = [
  'Pacific/Pago_Pago',
  'America/Los_Angeles',
  'America/St_Johns',
  'America/Sao_Paulo',
  'Europe/London',
  'Europe/Kyiv',
  'Asia/Kathmandu',
  'Asia/Tokyo',
  'Australia/Lord_Howe',
  'Pacific/Kiritimati',
];

const seed = Number(process.env.TESSARINE_SHAKE ?? 0);
// Each test file loads this module anew. It gets the same random numbers, no matter which worker runs it.
const random = createRandom(seed);
const shaking = seed > 0;
export const zone = random.pick(ZONES);

// Half of the messages have no delay, so that they can overtake others.
const late = (): number => (random.next() < 0.5 ? 0 : random.between(1, MOST_MS));

/** Returns a function that runs actions after random delays, but in their order. */
export function delayedInOrder(): (act: () => unknown) => void {
  let last = Promise.resolve();
  return (act) => {
    if (!shaking) return void act();
    last = last.then(() => pause(late())).then(() => void act());
  };
}

function slow(): Transform {
  let before = 0;
  let due = 0;
  let last = Promise.resolve();
  return new Transform({
    transform(data, _encoding, done) {
      const now = Date.now();
      // Delay the data without limiting the rate: the parts of a large file travel together.
      if (now - before >= TOGETHER_MS) due = Math.max(due, now + late());
      before = now;
      const at = due;
      last = last.then(async () => {
        if (at > Date.now()) await pause(at - Date.now());
        if (!this.destroyed) this.push(data);
      });
      done();
    },
    async flush(done) {
      await last;
      done();
    },
  });
}

const ways = new Map<number, Promise<number>>();
/** Returns a port that forwards to the given one. Each connection has its own random delays. */
export function delayedPort(port: number): Promise<number> {
  if (!shaking) return Promise.resolve(port);
  const open = (near: Socket): void => {
    const far = connect({ port, host: '127.0.0.1', allowHalfOpen: true });
    near.pipe(slow()).pipe(far);
    far.pipe(slow()).pipe(near);
    for (const [one, other] of [
      [near, far],
      [far, near],
    ] as const)
      // A broken connection loses the data that is still on its way.
      one.on('error', () => other.destroy()).on('close', (failed) => failed && other.destroy());
  };
  const made =
    ways.get(port) ??
    new Promise<number>((done) => {
      const server = createServer({ allowHalfOpen: true }, open).unref();
      server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port));
    });
  ways.set(port, made);
  return made;
}
