import { bridge, type OutgoingFolder } from './bridge';
import { nativeFiles } from './files';
import { localUri } from './files-address';

/** Each copy has a folder of its own, such as "…/7/a1b2/outgoing/-100/x7Gh2k/plan.pdf". */
const COPY = /^(.*[/\\]outgoing[/\\][A-Za-z0-9-]+[/\\][A-Za-z0-9]{6})[/\\][^/\\]*$/;

export const isOutgoing = (path: string): boolean => COPY.test(path);

/** Writes a file that the page has created to where Telegram can send it from, even after a restart. Returns its path. */
export const writeOutgoing = (folder: OutgoingFolder, name: string, bytes: Uint8Array): Promise<string> =>
  bridge().files.write(folder, name, bytes);

/** Deletes the app's own copy of a file, never the file that the user chose. */
export async function discardUpload(path: string): Promise<void> {
  const folder = COPY.exec(path)?.[1];
  if (folder === undefined) await nativeFiles.discard(localUri(path));
  else await bridge().files.removeDirectory(folder);
}

/** Returns the paths of the copies in a folder, including incomplete ones if the app ended while it was copying. */
export async function copiesIn(place: OutgoingFolder): Promise<string[]> {
  const { list } = bridge().files;
  return Promise.all((await list(place)).map(async (name) => `${place}/${name}/${(await list(`${place}/${name}`))[0] ?? ''}`));
}

/** Returns an account's copies, grouped by purpose, such as the chat. */
export async function outgoingIn(account: string): Promise<Map<string, string[]>> {
  const copies = new Map<string, string[]>();
  for (const purpose of await bridge().files.list(`${account}/outgoing`))
    copies.set(purpose, await copiesIn(`${account}/outgoing/${purpose}`));
  return copies;
}
