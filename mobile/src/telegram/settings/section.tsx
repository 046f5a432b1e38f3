import { useEffect, useState } from 'react';
import { latestOnly } from '../../core/latest-only';
import { createStore } from '../../core/store';
import { t } from '../../i18n';
import type { TdClient } from '../../tg-core';
import { ErrorLine, type useAction } from '../../ui/screen-kit';
import { useStore } from '../../ui/use-store';

export interface SectionProps {
  client: TdClient;
  /** The `run` of the page's own `useAction`: the page shows the error. */
  run: ReturnType<typeof useAction>['run'];
}

interface Read<T> {
  /** Null until the first successful read. */
  value: T | null;
  failed: boolean;
}

/** A part of a page that is loaded separately. The other parts don't wait for it, nor fail with it. */
class Section<T> {
  readonly state = createStore<Read<T>>({ value: null, failed: false });
  readonly #read: () => Promise<T>;
  readonly #startRead = latestOnly();

  constructor(read: () => Promise<T>) {
    this.#read = read;
  }

  load = async (): Promise<void> => {
    const isLatest = this.#startRead();
    try {
      const value = await this.#read();
      if (isLatest()) this.set(value);
    } catch {
      if (isLatest()) this.state.set((old) => ({ ...old, failed: true }));
    }
  };

  /** Sets a value that was just saved. Ignores a read that is still running, as it would return an older value. */
  set = (value: T): void => {
    this.#startRead();
    this.state.set({ value, failed: false });
  };
}

export function useSection<T>(read: () => Promise<T>) {
  const [section] = useState(() => new Section(read));
  const state = useStore(section.state);
  useEffect(() => void section.load(), [section]);
  return { ...state, load: section.load, set: section.set };
}

export const SectionFailure = ({ failed }: Pick<Read<unknown>, 'failed'>) => (
  <ErrorLine text={failed ? t('tg_privacy_section_failed') : null} />
);
