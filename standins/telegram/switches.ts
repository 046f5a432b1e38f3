import { setTimeout as pause } from 'node:timers/promises';
import { createRandom } from '../site/demo/random';
import { Refusal } from './refusal';

interface Rule {
  request: string;
  left: number;
  delay?: number;
  refusal?: { code: number; message: string };
  hold?: boolean;
}
export interface LogEntry {
  request: { '@type': string };
  /** The error's code, or 0 for a result. */
  code: number;
  message: string;
}

const LOG_ENTRIES = 5000;

/** Errors and delays that tests have asked for. Of all rules for a request only the first applies, until it is used up. */
let rules: Rule[] = [];
let log: LogEntry[] = [];
let held: (() => void)[] = [];

export const addRule = (rule: Rule): void => void rules.push(rule);

export function record(entry: LogEntry): void {
  log.push(entry);
  if (log.length > LOG_ENTRIES) log.shift();
}

/** Returns all requests since the last call, each with its outcome. */
export function takeLog(): LogEntry[] {
  const taken = log;
  log = [];
  return taken;
}

/** With `npm test -- --shake`, half of the reading requests are delayed by up to this time. */
const LATEST_MS = 300;
const seed = Number(process.env['TESSARINE_SHAKE'] ?? 0);
const random = createRandom(seed);

export async function passRules(type: string): Promise<void> {
  // Chosen before the random delay, so that the rule applies to the request that came first.
  const rule = rules.find(({ request }) => request === type);
  if (rule && --rule.left === 0) rules = rules.filter((other) => other !== rule);
  if (seed > 0 && /^(get|search)/.test(type) && random.next() < 0.5) await pause(random.between(1, LATEST_MS));
  if (!rule) return;
  if (rule.delay) await pause(rule.delay);
  if (rule.hold) await new Promise<void>((done) => held.push(done));
  if (rule.refusal) throw new Refusal(rule.refusal.code, rule.refusal.message);
}

export function release(): number {
  const waiting = held;
  held = [];
  for (const done of waiting) done();
  return waiting.length;
}
