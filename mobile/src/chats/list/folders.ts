import type { SiteApi } from '../site-api';
import { isRefusal } from '../../core/api-failure';
import { createStore, type Store } from '../../core/store';

/** Longest name of a folder. */
export const FOLDER_NAME_MAX = 40;

export interface Folder {
  id: number;
  name: string;
  conversation_ids: readonly string[];
}

interface FoldersAnswer {
  folders: readonly Folder[];
}

/** The user's chat folders, in the site's order. */
export class FolderStore {
  readonly folders: Store<readonly Folder[]> = createStore<readonly Folder[]>([]);
  readonly #api: SiteApi;
  #generation = 0;

  constructor(api: SiteApi) {
    this.#api = api;
  }

  async load(): Promise<void> {
    const generation = this.#generation;
    const { folders } = await this.#api.get<FoldersAnswer>('/api/folders', { poll: true });
    if (generation === this.#generation) this.folders.set(folders);
  }

  /** Without an id a new folder, which the site puts last. */
  async save(id: number | null, name: string, conversationIds: readonly string[]): Promise<Folder | null> {
    const folders = await this.#change(id === null ? '' : `/${id}`, { name: name.trim(), conversation_ids: conversationIds });
    return (id === null ? folders.at(-1) : folders.find((folder) => folder.id === id)) ?? null;
  }

  async remove(id: number): Promise<void> {
    try {
      await this.#change(`/${id}/delete`, {});
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
      // Another device may have been first.
      await this.load();
      if (this.folders.get().some((folder) => folder.id === id)) throw failure;
    }
  }

  reset(): void {
    this.#generation++;
    this.folders.set([]);
  }

  async #change(path: string, body: object): Promise<readonly Folder[]> {
    const { folders } = await this.#api.post<FoldersAnswer>(`/api/folders${path}`, body);
    // A load that began before the change must not undo it.
    this.#generation++;
    this.folders.set(folders);
    return folders;
  }
}
