// Replaces `original-fs` in unit tests: Node's own `fs`, or a test's mock of it.
export * as promises from 'node:fs/promises';
