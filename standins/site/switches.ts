export interface Reply {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

/** Changes the API's responses, for tests. The first matching rule applies and counts down. */
export interface Rule {
  method?: 'GET' | 'POST';
  /** Regular expression over path and query. */
  path: string;
  user?: number;
  /** Lets this many matching requests pass first. */
  skip?: number;
  /** How often it applies: once unless given, 0 = until removed. */
  times?: number;
  /** Milliseconds before the response. */
  delay?: number;
  /** Responds with this status and doesn't handle the request. */
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /** Still handles the request: only the response is lost or replaced. */
  after?: boolean;
  /** Closes the connection without a response. */
  cut?: boolean;
  /** Holds the response back until `release` is called with this name. */
  hold?: string;
}

/** A request as the client has sent it. */
export interface LogEntry {
  n: number;
  at: number;
  user: number | null;
  method: string;
  path: string;
  headers: Record<string, string>;
  body: unknown;
  bytes: number;
  /** 0 when the connection was cut. */
  status: number;
}

const LOG_ENTRIES = 5000;
const LOG_BYTES = 32 * 1024 * 1024;
/** Uploads take no space, because the log has only their size. */
const keptBytes = (entry?: Pick<LogEntry, 'body' | 'bytes'>) => (entry?.body ? entry.bytes : 0);

export function createSwitches(now: () => number) {
  let rules: (Rule & { id: number; left: number; wait: number })[] = [];
  let lastRule = 0;
  const log: LogEntry[] = [];
  let logBytes = 0;
  let lastEntry = 0;
  const held = new Map<string, (() => void)[]>();
  const arrivals: (() => void)[] = [];

  function match(request: { method: string; path: string; user: number | null }): Rule | undefined {
    for (const rule of rules) {
      if (rule.method && rule.method !== request.method) continue;
      if (rule.user !== undefined && rule.user !== request.user) continue;
      if (!new RegExp(rule.path).test(request.path)) continue;
      if (rule.wait > 0) {
        rule.wait--;
        continue;
      }
      if (rule.times !== 0 && --rule.left === 0) rules = rules.filter((other) => other !== rule);
      return rule;
    }
    return undefined;
  }

  return {
    async apply(
      request: { method: string; path: string; user: number | null },
      work: () => Reply | Promise<Reply>,
      json: (status: number, body: unknown, headers?: Record<string, string>) => Reply,
    ): Promise<Reply | null> {
      const rule = match(request);
      if (!rule) return work();
      const replaced = rule.status !== undefined || rule.cut === true;
      const real = !replaced || rule.after ? await work() : null;
      if (rule.delay) await new Promise((done) => setTimeout(done, rule.delay));
      if (rule.hold !== undefined) {
        const name = rule.hold;
        await new Promise<void>((done) => {
          held.set(name, [...(held.get(name) ?? []), done]);
          for (const arrived of arrivals.splice(0)) arrived();
        });
      }
      if (rule.cut) return null;
      return rule.status === undefined ? real : json(rule.status, rule.body ?? {}, rule.headers);
    },
    record(entry: Omit<LogEntry, 'n' | 'at'>): void {
      log.push({ n: ++lastEntry, at: now(), ...entry });
      logBytes += keptBytes(entry);
      while (log.length > LOG_ENTRIES || logBytes > LOG_BYTES) logBytes -= keptBytes(log.shift());
    },
    /** Adds a rule and returns its number. */
    rule(rule: Rule): number {
      rules.push({ ...rule, id: ++lastRule, left: rule.times ?? 1, wait: rule.skip ?? 0 });
      return lastRule;
    },
    clearRules(): void {
      rules = [];
    },
    /** Waits until a response is held under this name. */
    async held(name: string): Promise<void> {
      while (!held.has(name)) await new Promise<void>((done) => arrivals.push(done));
    },
    /** Sends the responses held under this name. */
    release(name: string): void {
      for (const done of held.get(name) ?? []) done();
      held.delete(name);
    },
    /** Returns the log entries after the given number. */
    log: (since = 0): LogEntry[] => log.filter((entry) => entry.n > since),
  };
}

export type Switches = ReturnType<typeof createSwitches>;
