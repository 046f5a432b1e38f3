import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react';
import { fileState, NO_FILE, type FileKind, type td, type TgAccount, type TgFileState } from '../../tg-core';
import { useStore } from '../../ui/use-store';
import { fileAccess } from './file-access';

export interface TgFileView extends TgFileState {
  /** Downloads it now. */
  start(): void;
  /** Cancels the download. It doesn't start automatically again. */
  cancel(): void;
}

const isOffline = (state: string) => state === 'connectionStateWaitingForNetwork';

/** Returns the current state of a file. With a `kind` the file may be downloaded automatically, if the account's settings allow that. */
export function useFile(account: TgAccount, file: td.file | null | undefined, kind: FileKind | null): TgFileView {
  const id = file?.id ?? 0;
  const { core } = account;
  const watch = useCallback((listener: () => void) => (id ? core.watchFile(id, listener) : () => {}), [core, id]);
  const current = useSyncExternalStore(watch, () => core.files.get(id) ?? file ?? null);
  const offline = useStore(core.connection, isOffline);
  useEffect(() => {
    const now = core.files.get(id) ?? file;
    if (!now || kind === null || offline) return;
    let cancelled = false;
    void fileAccess(account).offer(now, kind, () => !cancelled);
    return () => {
      cancelled = true;
    };
  }, [account, id, kind, offline]);
  return useMemo(
    () => ({
      ...(current ? fileState(current) : NO_FILE),
      start: () => fileAccess(account).start(id),
      cancel: () => fileAccess(account).cancel(id),
    }),
    [account, id, current],
  );
}
