import { expect, it } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { sendPicked } from './send-files';

it.each([
  ['topic_closed', { sent: ['1'], discarded: ['2', '3', '4'] }],
  ['not_found', { sent: ['1'], discarded: ['2', '3', '4'] }],
  ['network', { sent: ['1', '3', '4'], discarded: ['2'] }],
])('goes on after "%s" only where it can, and lets go of what stays', async (code, expected) => {
  const failure = new ApiFailure(400, code);
  const done = { sent: [] as string[], discarded: [] as string[] };
  const shown: (string | null)[] = [];
  const result = await sendPicked({
    conversation: {
      async sendAttachment({ uri }) {
        if (uri === '2') throw failure;
        done.sent.push(uri);
      },
      discardPicked: async ({ uri }) => void done.discarded.push(uri),
    },
    files: ['1', '2', '3', '4'].map((uri) => ({ uri, name: uri, type: 'image/png', size: 1, image: true })),
    caption: 'Look',
    extras: {},
    progress: (text) => shown.push(text),
  });
  expect([done, result, shown.at(-1)]).toEqual([expected, { captionSent: true, failure, sent: expected.sent.length }, null]);
});
