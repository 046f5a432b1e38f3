import { createStore, type Store } from '../../core/store';
import { concat, fromUtf8, toUtf8 } from '../../crypto/sodium';
import { bridge, type OutgoingFolder } from '../../desktop/bridge';
import { copiesIn, discardUpload, writeOutgoing } from '../../desktop/outgoing';
import type { TgRecording } from './recording';

const LINE_END = 10;

/** What stands in a file's first line, before the sound or the film itself. */
interface About {
  place: string;
  at: number;
  recording: Omit<TgRecording, 'bytes'>;
}

function fileOf({ bytes, ...recording }: TgRecording, place: string): Uint8Array {
  const about: About = { place, at: Date.now(), recording };
  return concat(toUtf8(`${JSON.stringify(about)}\n`), bytes);
}

async function read(path: string) {
  const file = await bridge().files.read(path);
  const end = file.indexOf(LINE_END);
  const { place, at, recording } = JSON.parse(fromUtf8(file.subarray(0, end))) as About;
  // It goes on answering what it answered, be it nothing.
  return { path, place, at, recording: { replyTo: undefined, ...recording, bytes: file.slice(end + 1) } as TgRecording };
}

/** Recordings that one place didn't take, the oldest first. Nobody else has them: each lies in a file that outlives the app. */
export class KeptRecordings {
  readonly list: Store<readonly TgRecording[]> = createStore<readonly TgRecording[]>([]);
  readonly #folder: OutgoingFolder;
  readonly #place: string;
  readonly #files = new Map<TgRecording, Promise<string>>();
  readonly #loaded: Promise<void>;

  /** The topics and threads of a chat share its folder: `place` tells them apart. */
  constructor(folder: OutgoingFolder, place: string) {
    this.#folder = folder;
    this.#place = place;
    this.#loaded = this.#load().catch(() => {});
  }

  keep(recording: TgRecording): void {
    this.list.set((old) => [...old, recording]);
    if (this.#files.has(recording)) return;
    // What is written before the folder was read would be found there as another one.
    const file = this.#loaded.then(() => writeOutgoing(this.#folder, recording.kind, fileOf(recording, this.#place)));
    // Where the disk takes no more, it waits for as long as the page does.
    file.catch(() => {});
    this.#files.set(recording, file);
  }

  /** Off the list while it is being sent; its file waits for the outcome. */
  take(recording: TgRecording): void {
    this.list.set((old) => old.filter((other) => other !== recording));
  }

  drop(recording: TgRecording): void {
    this.take(recording);
    this.#files
      .get(recording)
      ?.then(discardUpload)
      .catch(() => {});
    this.#files.delete(recording);
  }

  async #load(): Promise<void> {
    const found = await Promise.allSettled((await copiesIn(this.#folder)).map(read));
    const here = found.flatMap((one) => (one.status === 'fulfilled' && one.value.place === this.#place ? [one.value] : []));
    const oldestFirst = here.toSorted((one, other) => one.at - other.at);
    for (const { recording, path } of oldestFirst) this.#files.set(recording, Promise.resolve(path));
    this.list.set((old) => [...oldestFirst.map(({ recording }) => recording), ...old]);
  }
}
