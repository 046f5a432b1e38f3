import { copyFileSync, mkdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { arrive } from './chats';
import { named } from './acts';
import type { Client } from './client';
import { photoContent } from './contents';
import { make } from './records';
import { addFile, numberIn } from './world';

/** A photo whose largest size is the named file, and was downloaded before. */
export function bringLargePhoto(client: Client, words: string): void {
  const { chat, rest: from } = named(client, words);
  const { world, account } = client;
  const place = path.join('photos', `large_${numberIn(world)}.jpg`);
  const here = path.join(account!.files, place);
  mkdirSync(path.dirname(here), { recursive: true });
  copyFileSync(from, here);
  const file = addFile(world, { size: statSync(here).size, place, source: { kind: 'copy', from: here }, path: here });
  const content = photoContent(world, 'hills', numberIn(world));
  // As wide as a chat wants it, which would take the large one otherwise.
  content.photo.sizes.at(-1)!.width = 800;
  content.photo.sizes.push(make('photoSize', { type: 'w', width: 6000, height: 4000, photo: file }));
  arrive(client, chat, content);
}
