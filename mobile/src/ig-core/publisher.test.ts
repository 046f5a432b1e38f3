import { expect, test } from 'vitest';
import { SHOP } from '../../../standins/instagram/fixture';
import { connectedShop } from '../../../tests/connected-shop';
import { IgError, IgNetworkError, IgRateLimitError } from './errors';
import { publishPost } from './publish-post';
import { checkSelection, type IgPickedMedia } from './publish-rules';
import { IgMediaRefusedError } from './publisher';

const JPEG = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3]);

async function publishing() {
  const shop = await connectedShop();
  return Object.assign(shop, { posts: () => shop.instagram.state.accounts.get(SHOP!)!.posts.map(({ kind }) => kind) });
}

test('a carousel reads one file at a time into memory, and leaves none on the site', async () => {
  await using shop = await publishing();
  const uploads = () => shop.instagram.control.log().filter(({ path }) => path.startsWith('/ig-api-upload')).length;
  const read: number[] = [];
  const file = Object.assign(new Blob([JPEG]), {
    async arrayBuffer() {
      read.push(uploads());
      return JPEG.buffer;
    },
  });
  const video = { name: 'clip', kind: 'video' as const, file };
  const picture = { name: 'photo', kind: 'image' as const, read: async () => JPEG };
  const steps: string[] = [];
  const items = [video, picture, video, video];
  await shop.backend.publish({ kind: 'carousel', items, caption: 'Four' }, ({ step }) => steps.push(step));
  expect(read).toEqual([0, 1, 2]);
  expect([...new Set(steps)]).toEqual(['uploading', 'processing', 'publishing']);
  expect([shop.posts(), shop.site.state.instagram_media.size]).toEqual([['CAROUSEL_ALBUM'], 0]);
});

test('the store tells whether a post is being published', async () => {
  await using shop = await publishing();
  const { session } = await shop.open();
  const { control } = shop.instagram;
  const item = { name: 'photo', kind: 'image', read: async () => JPEG } as const;
  for (const status of [500, undefined]) {
    control.rule({ method: 'POST', path: '/media', hold: 'post', ...(status && { status }) });
    const published = publishPost(session, { kind: 'photo', item, caption: '' }, () => {}).catch(() => 'failed');
    await control.held('post');
    expect(session.store.sendsFile()).toBe(true);
    control.release('post');
    expect([await published, session.store.sendsFile()]).toEqual([status && 'failed', false]);
  }
});

test('a post with an unknown outcome is checked before it is published again', async () => {
  await using shop = await publishing();
  const { backend, instagram, posts } = shop;
  const { control } = instagram;
  const item = { name: 'photo', kind: 'image', read: async () => JPEG } as const;
  const publish = (caption = '') => backend.publish({ kind: 'photo', item, caption }).catch((error: unknown) => error);
  const uploads = () => control.log().filter(({ method, path }) => method === 'POST' && path.includes('image_url')).length;

  // The post is published, but Instagram answers every check with an error.
  control.rule({ path: '/media_publish', after: true, status: 500 });
  control.rule({ path: 'status_code', skip: 2, times: 2, status: 500 });
  expect([await publish(), posts()]).toEqual([expect.any(IgError), ['IMAGE']]);
  // While the check fails, the post is not sent again. Another post is.
  expect([await publish(), posts().length, await publish('Other'), posts().length]).toEqual([expect.any(IgError), 1, undefined, 2]);
  expect([await publish(), posts().length, uploads()]).toEqual([undefined, 2, 2]);

  // This time the post was not published. The next attempt uses the files that Instagram already has.
  control.rule({ path: '/media_publish', cut: true });
  expect([await publish(), posts().length]).toEqual([expect.any(IgNetworkError), 2]);
  expect([await publish(), posts().length, uploads()]).toEqual([undefined, 3, 3]);

  control.rule({ path: '/media_publish', status: 429 });
  expect(await publish()).toBeInstanceOf(IgRateLimitError);
  control.change({ refuse: 'too dark' });
  expect(await publish()).toEqual(new IgMediaRefusedError('Error: too dark'));
  expect(posts().length).toBe(3);
});

test('media that Instagram would refuse is rejected before the upload', () => {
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
