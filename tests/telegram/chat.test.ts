import path from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { type AppOptions, startApp } from '../app';
import { filesIn } from '../files-in';
import { sees, signIn, siteWithOlena } from '../person';
import { connect, drive, withTelegram } from './simulated';

let telegram: Pick<AppOptions, 'main' | 'env'>;
beforeAll(() => void (telegram = withTelegram('telegram-chat')));

const open = (page: Page, title: string) => page.getByTestId('chat-list').getByText(title, { exact: true }).click();
const bubble = (page: Page, text: string) => page.getByTestId('feed').getByRole('article').filter({ hasText: text });
const field = (page: Page) => page.getByLabel('Message', { exact: true });

async function write(page: Page, text: string): Promise<void> {
  await field(page).fill(text);
  await page.keyboard.press('Enter');
}
async function choose(page: Page, text: string, entry: string): Promise<void> {
  await bubble(page, text).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

/** Drops so many photos and a document on the messages. */
const drop = (page: Page, photos: number) =>
  page.getByTestId('feed').evaluate(async (feed, count) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 });
    canvas.getContext('2d')!.fillRect(0, 0, 20, 30);
    const picture = await new Promise<Blob>((resolve) => canvas.toBlob((made) => resolve(made!), 'image/png'));
    const dataTransfer = new DataTransfer();
    for (let at = 0; at < count; at++) dataTransfer.items.add(new File([picture], `${at}.png`, { type: 'image/png' }));
    dataTransfer.items.add(new File(['Plan'], 'plan.pdf', { type: 'application/pdf' }));
    feed.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
  }, photos);

test('a chat is read, answered, corrected and cleared', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  await open(page, 'Mira Reed');
  await bubble(page, 'the good butter').first().waitFor();

  await write(page, 'On my way **now**');
  const sent = bubble(page, 'On my way now');
  await sent.waitFor();
  await drive(app, '/read Mira');
  await sent.getByLabel('Read', { exact: true }).waitFor();

  await choose(page, 'On my way now', 'Edit');
  expect(await field(page).inputValue()).toBe('On my way now');
  await write(page, 'On my way now, with butter');
  await sees(page, 'edited');

  await drive(app, '/say Mira Which butter?');
  await choose(page, 'Which butter?', 'Reply');
  await write(page, 'The good one');
  await bubble(page, 'The good one').getByText('Which butter?').waitFor();

  await choose(page, 'The good one', 'Delete');
  (await app.boxes.next()).answer('Delete for everyone');
  await bubble(page, 'The good one').waitFor({ state: 'detached' });
  expect(app.pageErrors).toEqual([]);
});

test('photos and a file go together; their copies leave the disk once they are sent, not before', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...telegram });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  await open(page, 'Mira Reed');
  await bubble(page, 'the good butter').first().waitFor();
  await field(page).fill('Eleven of them');
  await drive(app, '/log');
  await drive(app, '/hold sendMessageAlbum');
  await drop(page, 11);
  const copies = () => filesIn(path.join(app.profile, 'opened', 'uploads'));
  await expect.poll(() => copies().length).toBe(12);
  await expect.poll(() => drive(app, '/release')).toBe('1 went on.');
  await bubble(page, 'Eleven of them').waitFor();
  await bubble(page, 'plan.pdf').waitFor();
  await expect.poll(() => copies().length).toBe(0);
  const log = JSON.parse(await drive(app, '/log')) as { request: { '@type': string; input_message_contents?: unknown[] } }[];
  const sent = log.filter(({ request }) => request['@type'].startsWith('sendMessage'));
  expect(sent.map(({ request }) => request.input_message_contents?.length ?? 1)).toEqual([10, 1, 1]);
  expect(app.pageErrors).toEqual([]);
});
