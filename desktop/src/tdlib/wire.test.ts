import { expect, test } from 'vitest';
import { batchFromWorker, MAX_JSON_LENGTH, parseFromPage, toTdlibShape } from './wire';

test('the page may send three kinds of messages, each with its own fields only', () => {
  const json = '{"@type":"getMe","@extra":"3:1"}';
  const whole = 'x'.repeat(MAX_JSON_LENGTH);
  const cases: [unknown, unknown][] = [
    [
      { t: 'create', n: 0, extra: 'x' },
      { t: 'create', n: 0 },
    ],
    [
      { t: 'send', id: 3, json, n: 5 },
      { t: 'send', id: 3, json },
    ],
    [
      { t: 'execute', n: Number.MAX_SAFE_INTEGER, json: whole },
      { t: 'execute', n: Number.MAX_SAFE_INTEGER, json: whole },
    ],
  ];
  for (const [message, parsed] of cases) expect(parseFromPage(message)).toEqual(parsed);

  const tooLong = `${whole}x`;
  const refused: unknown[] = [
    null,
    undefined,
    'create',
    1,
    [],
    Object.assign([], { t: 'create', n: 1 }),
    {},
    { n: 1 },
    { t: 'port' },

    { t: 'created', n: 1, id: 1 },
    { t: 'batch', items: [] },
    ...[undefined, -1, 1.5, '1', 2 ** 53, Number.NaN, 1n].map((n) => ({ t: 'create', n })),
    ...[undefined, 0, '1', -1].map((id) => ({ t: 'send', id, json })),
    ...[undefined, null, 5, {}, tooLong].flatMap((bad) => [
      { t: 'send', id: 1, json: bad },
      { t: 'execute', n: 1, json: bad },
    ]),
  ];
  for (const message of refused) expect(parseFromPage(message)).toBeNull();
});

test('objects are sent in order, at most 100 in a message', () => {
  const items = Array.from({ length: 250 }, (_, at) => String(at));
  const batches = batchFromWorker(items);
  expect(batches.map((batch) => batch.length)).toEqual([100, 100, 50]);
  expect(batches.flat()).toEqual(items);
  expect(batchFromWorker([])).toEqual([]);
});

test('the type field is renamed at every depth, and nothing else changes', () => {
  const bound = { _: 'updateX', id: '7', list: [{ _: 'a' }, [null, { deep: { _: 'b', _a: 1 } }]], text: '{"_":1}' };
  expect(JSON.stringify(toTdlibShape(bound))).toBe(
    '{"@type":"updateX","id":"7","list":[{"@type":"a"},[null,{"deep":{"@type":"b","_a":1}}]],"text":"{\\"_\\":1}"}',
  );
});
