import { bridge, type OutgoingFolder } from './bridge';
import { nativeFiles } from './files';
import { localUri } from './files-address';

/** Each copy lies in a folder of its own, such as "…/7/a1b2/outgoing/-100/x7Gh2k/plan.pdf". */
const COPY = /^(.*[/\\]outgoing[/\\][A-Za-z0-9-]+[/\\][A-Za-z0-9]{6})[/\\][^/\\]*$/;

export const isOutgoing = (path: string): boolean => COPY.test(path);

/** Puts a file of the page's own making where Telegram reads it, be it after a restart, and yields its path. */
export const writeOutgoing = (folder: OutgoingFolder, name: string, bytes: Uint8Array): Promise<string> =>
  bridge().files.write(folder, name, bytes);

/** Drops the app's own copy of a file; never the file that the user chose. */
export async function discardUpload(path: string): Promise<void> {
  const folder = COPY.exec(path)?.[1];
  if (folder === undefined) await nativeFiles.discard(localUri(path));
  else await bridge().files.removeDirectory(folder);
}

/** The copies for one purpose, with those that an end of the app left half made. */
export async function copiesIn(place: OutgoingFolder): Promise<string[]> {
  const { list } = bridge().files;
  return Promise.all((await list(place)).map(async (name) => `${place}/${name}/${(await list(`${place}/${name}`))[0] ?? ''}`));
}

/** An account's copies by what they are for. */
export async function outgoingIn(account: string): Promise<Map<string, string[]>> {
  const copies = new Map<string, string[]>();
  for (const purpose of await bridge().files.list(`${account}/outgoing`))
    copies.set(purpose, await copiesIn(`${account}/outgoing/${purpose}`));
  return copies;
}
