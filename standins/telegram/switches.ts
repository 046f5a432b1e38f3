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
  /** 0 for a result. */
  code: number;
  message: string;
}

const LOG_ENTRIES = 5000;

/** Trouble on the way, as tests order it: the first matching rule applies and counts down. */
let rules: Rule[] = [];
let log: LogEntry[] = [];
let held: (() => void)[] = [];

export const addRule = (rule: Rule): void => void rules.push(rule);

export function record(entry: LogEntry): void {
  log.push(entry);
  if (log.length > LOG_ENTRIES) log.shift();
}

/** Every request since the last time, with how it ended. */
export function takeLog(): LogEntry[] {
  const taken = log;
  log = [];
  return taken;
}

/** In a shaken test run half of what is only read comes as late as this at most. */
const LATEST_MS = 300;
const seed = Number(process.env['TESSARINE_SHAKE'] ?? 0);
const random = createRandom(seed);

export async function passRules(type: string): Promise<void> {
  // Who comes first meets it, whoever is late.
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
