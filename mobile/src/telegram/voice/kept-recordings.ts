import { createStore, type Store } from '../../core/store';
import { concat, fromUtf8, toUtf8 } from '../../crypto/sodium';
import { bridge, type OutgoingFolder } from '../../desktop/bridge';
import { copiesIn, discardUpload, writeOutgoing } from '../../desktop/outgoing';
import type { TgRecording } from './recording';

const LINE_END = 10;

/** The first line of a file, as JSON. The recording itself comes after it. */
interface FileHeader {
  place: string;
  at: number;
  recording: Omit<TgRecording, 'bytes'>;
}

function fileOf({ bytes, ...recording }: TgRecording, place: string): Uint8Array {
  const about: FileHeader = { place, at: Date.now(), recording };
  return concat(toUtf8(`${JSON.stringify(about)}\n`), bytes);
}

async function read(path: string) {
  const file = await bridge().files.read(path);
  const end = file.indexOf(LINE_END);
  const { place, at, recording } = JSON.parse(fromUtf8(file.subarray(0, end))) as FileHeader;
  // JSON omits an undefined `replyTo`. Set it again, or a retry would reply to the message that is selected then.
  return { path, place, at, recording: { replyTo: undefined, ...recording, bytes: file.slice(end + 1) } as TgRecording };
}

/**
 * The recordings of one chat, topic or thread that could not be sent, oldest first. There is no other copy of them, so each is kept in a
 * file.
 */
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
    // Write the file only after the folder was read. Otherwise the recording would be loaded again as a second one.
    const file = this.#loaded.then(() => writeOutgoing(this.#folder, recording.kind, fileOf(recording, this.#place)));
    // If the disk is full, the recording is kept in memory only.
    file.catch(() => {});
    this.#files.set(recording, file);
  }

  /** Removes a recording from the list while it is being sent. Its file is kept until it has been sent. */
  unlist(recording: TgRecording): void {
    this.list.set((old) => old.filter((other) => other !== recording));
  }

  drop(recording: TgRecording): void {
    this.unlist(recording);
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
