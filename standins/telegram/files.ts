// Uploads and downloads, simulated by copying files on this computer.
import { constants, copyFileSync, existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Client } from './client';
import { bytesOf } from './media';
import { Refusal } from './refusal';
import { type StoredFile, addFile, fileRecord, fileStub } from './world';
import type * as td from '../../mobile/src/tg-core/td';

export const STEP_MS = 50;
export const STEPS = 4;
const MIB = 1024 ** 2;
/** About 4 MB a second: slow enough to see the progress of a large file, and to stop it. */
const stepsOf = ({ size }: StoredFile): number => Math.max(STEPS, Math.round((size / MIB) * 5));

export function fileOf(client: Client, id: number | undefined): StoredFile {
  const file = client.world.files.get(id ?? 0);
  if (!file) throw new Refusal(400, 'Invalid file identifier');
  return file;
}

export const tellFile = (client: Client, { id }: StoredFile): void => client.emit('updateFile', { file: fileRecord(client.world, id) });

/** Returns a free path in the account's own folder: the page may read files only there. */
function placeIn(client: Client, { id, place }: StoredFile): string {
  const wanted = path.join(client.account!.files, place);
  mkdirSync(path.dirname(wanted), { recursive: true });
  const { dir, name, ext } = path.parse(wanted);
  return existsSync(wanted) ? path.join(dir, `${name}_(${id})${ext}`) : wanted;
}

/** Downloads a file step by step, and writes it to disk at the end. */
export function startDownload(client: Client, file: StoredFile): void {
  const { session } = client;
  // The original of a sent file may be gone. TDLib, too, notices that only now.
  if (file.given && !existsSync(file.path!)) Object.assign(file, { path: undefined, given: undefined });
  if (file.path !== undefined || session.downloads.has(file.id)) return;
  if (file.isOriginal) {
    tellFile(client, file);
    throw new Refusal(400, "Can't download or generate the file");
  }
  file.downloaded = file.kept ?? 0;
  const steps = stepsOf(file);
  let step = Math.floor((steps * file.downloaded) / file.size);
  const next = (): void => {
    if (++step < steps) {
      file.downloaded = Math.round((file.size * step) / steps);
      session.downloads.set(file.id, client.later(STEP_MS, next));
    } else {
      const place = placeIn(client, file);
      if (file.source.kind === 'copy') copyFileSync(file.source.from, place, constants.COPYFILE_FICLONE);
      else writeFileSync(place, bytesOf(file.source));
      Object.assign(file, { path: place, downloaded: undefined, kept: undefined });
      session.downloads.delete(file.id);
    }
    tellFile(client, file);
  };
  session.downloads.set(file.id, client.later(STEP_MS, next));
  tellFile(client, file);
}

export function stopDownload(client: Client, file: StoredFile): void {
  client.session.downloads.get(file.id)?.();
  client.session.downloads.delete(file.id);
  Object.assign(file, { kept: file.downloaded, downloaded: undefined });
  tellFile(client, file);
}

/** Adds a picture from this computer as a file that was downloaded already. */
export function keptPicture(client: Client, from: string): td.file {
  const file = addFile(client.world, {
    size: statSync(from).size,
    place: path.join('photos', path.basename(from)),
    source: { kind: 'copy', from },
  });
  const stored = fileOf(client, file.id);
  stored.path = placeIn(client, stored);
  copyFileSync(from, stored.path, constants.COPYFILE_FICLONE);
  return file;
}

/** The file of an outgoing message: one that Telegram has already, or a new upload. */
export function inputFile(client: Client, input: td.InputFile | null | undefined, folder: string): td.file {
  if (input?.['@type'] === 'inputFileId') return fileStub(fileOf(client, input.id).id);
  if (input?.['@type'] === 'inputFileRemote') return fileStub(fileOf(client, Number(/^file-(\d+)$/.exec(input.id ?? '')?.[1])).id);
  if (input?.['@type'] !== 'inputFileLocal') throw new Refusal(400, 'Wrong file type specified');
  const from = input.path ?? '';
  if (!existsSync(from)) throw new Refusal(400, `Can't find file "${from}"`);
  const { size } = statSync(from);
  if (size === 0) throw new Refusal(400, 'File must be non-empty');
  return addFile(client.world, {
    size,
    place: path.join(folder, path.basename(from)),
    source: { kind: 'copy', from },
    path: from,
    given: true,
    uploaded: 0,
  });
}

/** Uploads files step by step. The originals stay in their place. `done` is called with false if one is missing. */
export function upload(client: Client, files: readonly StoredFile[], done: (isSent: boolean) => void): void {
  const waiting = files.filter(({ uploaded }) => uploaded !== undefined);
  let step = client.session.early ? STEPS - 1 : 0;
  const next = (): void => {
    step++;
    if (waiting.some(({ path: from }) => !existsSync(from!))) return done(false);
    for (const file of waiting) {
      if (step < STEPS) file.uploaded = Math.round((file.size * step) / STEPS);
      else {
        const kept = path.join(client.account!.folder, 'sent', String(file.id), path.basename(file.place));
        mkdirSync(path.dirname(kept), { recursive: true });
        copyFileSync(file.path!, kept, constants.COPYFILE_FICLONE);
        Object.assign(file, { source: { kind: 'copy', from: kept }, uploaded: undefined });
      }
      tellFile(client, file);
    }
    if (step < STEPS) client.later(STEP_MS, next);
    else done(true);
  };
  if (client.session.early) next();
  else client.later(STEP_MS, next);
}

/** The server sends a photo back in its own size. The original stays in the list, but nobody can download it. */
export function servedPhoto({ world }: Client, { photo, ...content }: td.messagePhoto): td.messagePhoto {
  const [original] = photo.sizes;
  if (original?.type !== 'i') return { ...content, photo };
  const given = world.files.get(original.photo.id)!;
  given.isOriginal = true;
  const served = addFile(world, { size: given.size, place: given.place, source: given.source });
  return { ...content, photo: { ...photo, sizes: [{ ...original, type: 'x', photo: served }, original] } };
}

export function removeFile(client: Client, file: StoredFile): void {
  if (file.path === undefined || file.given) return;
  rmSync(file.path, { force: true });
  file.path = undefined;
  tellFile(client, file);
}
