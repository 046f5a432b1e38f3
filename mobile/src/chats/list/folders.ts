import type { SiteApi } from '../site-api';
import { isRefusal } from '../../core/api-failure';
import { createStore, type Store } from '../../core/store';

/** The longest allowed folder name. */
export const FOLDER_NAME_MAX = 40;

export interface Folder {
  id: number;
  name: string;
  conversation_ids: readonly string[];
}

interface FoldersAnswer {
  folders: readonly Folder[];
}

type FolderContent = Pick<Folder, 'name' | 'conversation_ids'>;

/**
 * Merges an edit into the folder's current version, which another device may have changed since the edit began with `before`.
 * Only what the user has changed is replaced.
 */
export function mergeFolderEdit(before: FolderContent | null, current: FolderContent | null, edited: FolderContent): FolderContent {
  if (!current) return edited;
  const wasIncluded = (id: string) => before?.conversation_ids.includes(id) ?? false;
  const isRemoved = (id: string) => wasIncluded(id) && !edited.conversation_ids.includes(id);
  const kept = current.conversation_ids.filter((id) => !isRemoved(id));
  const added = edited.conversation_ids.filter((id) => !wasIncluded(id));
  return {
    name: edited.name === before?.name ? current.name : edited.name,
    conversation_ids: [...new Set([...kept, ...added])],
  };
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

  /** Saves a folder. If `id` is null, the site adds a new folder at the end of the list. */
  async save(id: number | null, name: string, conversationIds: readonly string[]): Promise<Folder | null> {
    const folders = await this.#change(id === null ? '' : `/${id}`, { name: name.trim(), conversation_ids: conversationIds });
    return (id === null ? folders.at(-1) : folders.find((folder) => folder.id === id)) ?? null;
  }

  async remove(id: number): Promise<void> {
    try {
      await this.#change(`/${id}/delete`, {});
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
      // Another device may have deleted the folder already.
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
    // The result of a load that began before this change is outdated: ignore it.
    this.#generation++;
    this.folders.set(folders);
    return folders;
  }
}
