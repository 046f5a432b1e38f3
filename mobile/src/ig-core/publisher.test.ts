import { expect, test } from 'vitest';
import { allow, SHOP, startShop } from '../../../standins/instagram/fixture';
import type { ApiClient } from '../core/api-client';
import { IgRateLimitError } from './errors';
import { GraphClient } from './graph';
import { checkSelection, type IgPickedMedia } from './publish-rules';
import { IgMediaRefusedError, IgPublishUnsureError, OfficialPublisher } from './publisher';
import { tempMedia } from './temp-media';

const JPEG = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3]);

async function publishing() {
  const shop = await startShop();
  const { site, instagram, http } = shop;
  const { body } = await site.anna.post('/api/instagram/oauth/start', { public_key: Buffer.alloc(32, 1).toString('base64') });
  await allow(body.url, SHOP!);
  const token = [...instagram.state.tokens.keys()][0]!;
  const api = {
    upload: async (path: string, [bytes]: Uint8Array[], type: string) =>
      (await site.anna.send('POST', path, bytes, { 'content-type': type })).body,
    post: async (path: string, given: object) => (await site.anna.post(path, given)).body,
  } as Pick<ApiClient, 'post' | 'upload'>;
  const publisher = new OfficialPublisher({
    graph: new GraphClient(http, async () => token),
    http,
    media: tempMedia(api),
    token: async () => token,
    igId: SHOP!,
    now: () => site.now() * 1000,
    sleep: async (ms) => site.control.moveClock(ms / 1000),
  });
  return Object.assign(shop, { publisher, posts: () => instagram.state.accounts.get(SHOP!)!.posts.map(({ kind }) => kind) });
}

test('of many files one at a time is in memory, and none stays on the site', async () => {
  await using shop = await publishing();
  const uploads = () => shop.instagram.control.log().filter(({ path }) => path.startsWith('/ig-api-upload')).length;
  const read: number[] = [];
  const file = Object.assign(new Blob([JPEG]), {
    async arrayBuffer() {
      read.push(uploads());
      return JPEG.buffer;
    },
  });
  const video = { kind: 'video' as const, file };
  const picture = { kind: 'image' as const, read: async () => JPEG };
  const steps: string[] = [];
  const items = [video, picture, video, video];
  await shop.publisher.publish({ kind: 'carousel', items, caption: 'Four' }, ({ step }) => steps.push(step));
  expect(read).toEqual([0, 1, 2]);
  expect([...new Set(steps)]).toEqual(['uploading', 'processing', 'publishing']);
  expect([shop.posts(), shop.site.state.instagram_media.size]).toEqual([['CAROUSEL_ALBUM'], 0]);
});

test('a post whose outcome is unknown is looked for before it is published again', async () => {
  await using shop = await publishing();
  const { publisher, instagram, posts } = shop;
  const { control } = instagram;
  const request = { kind: 'photo', item: { kind: 'image', read: async () => JPEG }, caption: '' } as const;
  const publish = (unsure?: string) => publisher.publish(request, () => {}, unsure).catch((error: unknown) => error);

  // It is out, but the network is gone before anybody can tell.
  control.rule({ path: '/media_publish', after: true, cut: true });
  control.rule({ path: 'status_code', skip: 2, times: 0, cut: true });
  const lost = (await publish()) as IgPublishUnsureError;
  expect(lost).toBeInstanceOf(IgPublishUnsureError);
  control.clearRules();
  expect([await publish(lost.container), posts()]).toEqual([undefined, ['IMAGE']]);

  // This time it never went out.
  control.rule({ path: '/media_publish', cut: true });
  control.rule({ path: 'status_code', skip: 2, times: 0, cut: true });
  const held = (await publish()) as IgPublishUnsureError;
  control.clearRules();
  expect([posts().length, await publish(held.container), posts().length]).toEqual([1, undefined, 2]);

  // Instagram says what is wrong, and says so again to whoever asks what became of the post.
  control.rule({ path: '/media_publish', status: 429 });
  control.rule({ path: 'status_code', skip: 2, status: 429 });
  expect(await publish()).toBeInstanceOf(IgRateLimitError);
  control.clearRules();

  control.change({ refuse: 'too dark' });
  expect(await publish()).toEqual(new IgMediaRefusedError('Error: too dark'));
  expect(posts().length).toBe(2);
});

test('what Instagram would refuse is refused before it leaves', () => {
  const picture = (width = 1080, height = 1080) => ({ kind: 'image', width, height, durationMs: 0 }) as IgPickedMedia;
  const video = (durationMs: number) => ({ kind: 'video', width: 9, height: 16, durationMs }) as IgPickedMedia;
  const cases = [
    ['photo', [picture(1080, 1350)], null],
    ['photo', [picture(1000, 1260)], 'ig_publish_ratio'],
    ['photo', [picture(191, 100)], null],
    ['photo', [picture(1915, 1000)], 'ig_publish_ratio'],
    ['photo', [video(5000)], 'ig_publish_photo_only'],
    ['photo', [], 'ig_publish_pick_one'],
    ['reel', [picture()], 'ig_publish_video_only'],
    ['reel', [video(2999)], 'ig_publish_reel_length'],
    ['reel', [video(3000)], null],
    ['reel', [video(900_001)], 'ig_publish_reel_length'],
    ['story', [picture(100, 900)], null],
    ['story', [video(60_001)], 'ig_publish_story_length'],
    ['carousel', [picture()], 'ig_publish_carousel_count'],
    ['carousel', [video(1), picture(100, 900)], 'ig_publish_ratio'],
    ['carousel', Array.from({ length: 10 }, () => video(1)), null],
    ['carousel', Array.from({ length: 11 }, () => video(1)), 'ig_publish_carousel_count'],
  ] as const;
  for (const [kind, items, fault] of cases) expect([kind, items, checkSelection(kind, items, '')]).toEqual([kind, items, fault]);
  expect([checkSelection('photo', [picture()], 'x'.repeat(2200)), checkSelection('photo', [picture()], 'x'.repeat(2201))]).toEqual([
    null,
    'ig_publish_caption_long',
  ]);
});
