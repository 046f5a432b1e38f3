import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { DesktopBridge } from '../../desktop/src/bridge/bridge';
import type { td } from '../../mobile/src/tg-core';
import { openRoute, withAnyRoute } from '../any-route';
import { startApp } from '../app';
import { press, waitForText, signIn, siteWithOlena } from '../sign-in-steps';
import { devicesOn, watchDevices } from '../devices';
import { connect, runTelegramCommand, withTelegram } from './simulated';

declare const tessarine: DesktopBridge;

test('a round video is sent as square H.264, also after a refusal; without H.264 nothing is recorded', async () => {
  const built = path.resolve(await withAnyRoute('Telegram rounds'), '../..');
  await using site = await siteWithOlena();
  await using app = await startApp({ site, ...withTelegram('telegram-round', built), microphone: 'tests/fixtures/speech.wav' });
  const { page } = app;
  await signIn(page, site);
  await connect(app);
  await runTelegramCommand(app, '/log');
  await page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).click();
  await page.getByLabel('Message', { exact: true }).waitFor();
  const requests = async () => JSON.parse(await runTelegramCommand(app, '/log')) as { request: td.Request; code: number }[];
  const opened = (await requests()).find(({ request }) => request['@type'] === 'openChat')!.request as td.openChat;
  const account = await page.evaluate(
    async () => JSON.parse((await tessarine.store.get('plain', 'tessarine.tg.accounts.1')).value!)[0].key,
  );
  const params = { account, chat: opened.chat_id };

  await watchDevices(page);
  await openRoute(page, 'TgRecordRound', params);
  await expect.poll(() => devicesOn(page)).toEqual(['audio', 'video']);
  // The camera stops while another screen covers its picture.
  app.menu('Settings', 'Settings');
  await expect.poll(() => devicesOn(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await press(page, 'Record');
  await page.getByText(/^Recording… 0:(0[2-9]|[1-5]\d)$/).waitFor();
  await runTelegramCommand(app, '/fail sendMessage');
  await press(page, 'Stop and send');
  await press(page, 'Not sent. Tap to retry.');
  let note: td.inputMessageVideoNote | undefined;
  const sent = async () => {
    const found = (await requests()).find(({ request, code }) => request['@type'] === 'sendMessage' && code === 0);
    return (note ??= (found?.request as td.sendMessage | undefined)?.input_message_content as td.inputMessageVideoNote | undefined);
  };
  await expect.poll(sent).toMatchObject({ '@type': 'inputMessageVideoNote', video_note: { length: 480 } });
  expect([await devicesOn(page), await page.getByRole('alert').count()]).toEqual([[], 0]);

  const name = path.basename((note!.video_note!.video_note as td.inputFileLocal).path!);
  expect(name).toMatch(/^round-\d{4}(-\d\d){5}( \(1\))?\.mp4$/);
  // Telegram keeps its own copy of each sent file.
  const copy = () =>
    readdirSync(app.profile, { recursive: true, encoding: 'utf8' }).find((file) => /telegram.*files/.test(file) && file.endsWith(name));
  await expect.poll(copy).toBeTruthy();
  const film = readFileSync(path.join(app.profile, copy()!));
  expect(film.includes('avc1')).toBe(true);
  const sides = await page.evaluate(
    async (bytes) => {
      const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(new Blob([new Uint8Array(bytes)])) });
      await new Promise((resolve, reject) => Object.assign(video, { onloadedmetadata: resolve, onerror: reject }));
      return [video.videoWidth, video.videoHeight];
    },
    [...film],
  );
  expect(sides).toEqual([480, 480]);

  await page.evaluate(() => {
    MediaRecorder.isTypeSupported = (type) => !type.includes('avc1');
  });
  await openRoute(page, 'TgRecordRound', params);
  await waitForText(page, 'Video messages can’t be recorded on this computer.');
  expect([await devicesOn(page), app.pageErrors]).toEqual([[], []]);
});
