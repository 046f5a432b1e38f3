// What unit tests get for `original-fs`: Node's own, or what a test has put in its place.
export * as promises from 'node:fs/promises';
