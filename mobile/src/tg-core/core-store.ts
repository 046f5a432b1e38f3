import { createObservable } from '../core/store';
import type * as td from './td';
import type { TdUpdate } from './td-client';

type Watcher = (file: td.file) => void;

/** Users, groups, files and options. TDLib sends each of them once, and then its changes. */
export class CoreStore {
  readonly users = new Map<number, td.user>();
  readonly basicGroups = new Map<number, td.basicGroup>();
  readonly supergroups = new Map<number, td.supergroup>();
  readonly secretChats = new Map<number, td.secretChat>();
  readonly files = new Map<number, td.file>();
  readonly options = new Map<string, td.OptionValue>();
  /** Raised by every change, except of files: their progress is reported only to their watchers. */
  readonly revision = createObservable(0);
  readonly connection = createObservable<td.ConnectionState['@type']>('connectionStateConnecting');
  /** The account's own user; null until it is known. */
  meId: number | null = null;
  readonly #watchers = new Map<number, Set<Watcher>>();

  apply(update: TdUpdate): void {
    if (this.#fold(update)) this.revision.set((old) => old + 1);
  }

  /** The watcher is called with every new state of the file. */
  watchFile(id: number, watcher: Watcher): () => void {
    const watchers = this.#watchers.get(id) ?? new Set();
    this.#watchers.set(id, watchers.add(watcher));
    return () => {
      watchers.delete(watcher);
      if (watchers.size === 0 && this.#watchers.get(id) === watchers) this.#watchers.delete(id);
    };
  }

  option(name: string): string | number | boolean | null {
    const option = this.options.get(name);
    if (!option || option['@type'] === 'optionValueEmpty') return null;
    return option['@type'] === 'optionValueInteger' ? Number(option.value) : option.value;
  }

  /** Applies an update. Returns whether `revision` must be raised. */
  #fold(update: TdUpdate): boolean {
    switch (update['@type']) {
      case 'updateUser':
        this.users.set(update.user.id, update.user);
        return true;
      case 'updateUserStatus': {
        const user = this.users.get(update.user_id);
        if (user) this.users.set(user.id, { ...user, status: update.status });
        return true;
      }
      case 'updateBasicGroup':
        this.basicGroups.set(update.basic_group.id, update.basic_group);
        return true;
      case 'updateSupergroup':
        this.supergroups.set(update.supergroup.id, update.supergroup);
        return true;
      case 'updateSecretChat':
        this.secretChats.set(update.secret_chat.id, update.secret_chat);
        return true;
      case 'updateOption':
        this.options.set(update.name, update.value);
        if (update.name === 'my_id' && update.value['@type'] === 'optionValueInteger') this.meId = Number(update.value.value);
        return true;
      case 'updateFile':
        this.files.set(update.file.id, update.file);
        [...(this.#watchers.get(update.file.id) ?? [])].forEach((watcher) => watcher(update.file));
        return false;
      case 'updateConnectionState':
        this.connection.set(update.state['@type']);
        return false;
      default:
        return false;
    }
  }
}

export const userName = (user: Partial<Pick<td.user, 'first_name' | 'last_name'>> | null | undefined): string =>
  [user?.first_name, user?.last_name].filter(Boolean).join(' ');
