/*
 * Lists the steps for screens with attachments: the menu, dropping, uploading, an album and the
 * viewer. The album is sent by dropping four files on the chat, and the viewer screens then open
 * one of them. Rules under "site" hold or cut requests to show an unfinished upload and a failed
 * download.
 */
import { t } from '../../mobile/src/i18n';
import { drag, drop, onDisk } from '../attachments/steps';
import { photo, video } from '../attachments/samples';
import { chats, escape, from, openChat, press, write, type Screen, type Step } from './steps';

const chat: readonly Step[] = [...chats, openChat('Studio'), ({ page }) => page.getByLabel(t('attach'), { exact: true }).waitFor()];
const dropAlbum: Step = (app) =>
  drop(app.page, [
    onDisk(app, 'Harbour.jpg', photo('harbour')),
    onDisk(app, 'Hills.jpg', photo('hills')),
    onDisk(app, 'Screen test.mp4', video(100_000)),
    onDisk(app, 'Street.jpg', photo('street')),
  ]);
/**
 * Goes on only when the video is in the feed and the text field is empty again.
 */
const album: readonly Step[] = [
  ...chat,
  write('From this morning'),
  dropAlbum,
  ({ page }) => page.getByTestId('feed').getByLabel(t('media_video')).waitFor(),
  ({ page }) => page.waitForFunction(() => document.querySelector('textarea')?.value === ''),
];
/**
 * Counts from the end, so older photos do not matter: of Harbour, Hills and Street it opens Hills.
 */
const openPhoto: Step = ({ page }) => page.getByTestId('feed').getByLabel(t('preview_photo')).nth(-2).click();
const decrypted: Step = ({ page }) => page.getByLabel(t('share')).waitFor();

export const filesScreens: Record<string, Screen> = {
  'attach-menu': from(chat, escape, press('attach')),
  'file-drop': { steps: [...chat, (app) => drag(app.page, [onDisk(app, 'Notes.txt', '')])] },
  'file-upload': {
    site: (site) => site.rule({ method: 'POST', path: '/files$', hold: 'upload' }),
    steps: [...chat, dropAlbum, (_app, site) => site.held('upload')],
  },
  album: { steps: album },
  viewer: from(album, escape, openPhoto, decrypted),
  'viewer-video': { steps: [...album, press('media_video'), decrypted] },
  'viewer-failed': {
    // Cuts only GET requests, so the album can still be sent and just opening the photo fails.
    site: (site) => site.rule({ method: 'GET', path: '/files/', times: 0, cut: true }),
    steps: [...album, openPhoto, ({ page }) => page.getByText(t('error_network')).waitFor()],
  },
};
