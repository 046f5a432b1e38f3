import { useEffect, useMemo, useState } from 'react';
import { services } from '../core/services';
import { TdClosedError, type TgAccount, type TgAccountView, type TgChatRow, type TgList } from '../tg-core';
import { useMaybe } from '../ui/use-store';
import { useStable, useStores } from '../ui/use-stable';
import type { TelegramServices } from './services';

export const useTelegram = (): TelegramServices => services().telegram;

const NO_VIEWS: readonly TgAccountView[] = [];

/** The accounts in the order in which they were added. */
export const useAccountViews = (): readonly TgAccountView[] => useMaybe(useTelegram().accounts?.views, (value) => value, NO_VIEWS);

/** Returns an account, whether it is signed in or not. */
export function useOpenAccount(key: string): TgAccount | undefined {
  useAccountViews();
  return useTelegram().accounts?.get(key);
}

/** Returns a signed-in account. While TDLib restarts after a crash, it returns the previous object, so that the screen stays. */
export function useAccount(key: string): TgAccount | undefined {
  const step = useAccountViews().find((view) => view.key === key)?.step;
  const now = useTelegram().accounts?.get(key);
  const [last, setLast] = useState<TgAccount>();
  const comesBack = (step === 'starting' || step === 'closed') && last?.key === key;
  const account = now?.isReady ? now : comesBack ? last : undefined;
  if (account !== last) setLast(account);
  return account;
}

/** `useAccount` for the screen of a chat. After a start, TDLib knows a chat only once it has been requested. */
export function useAccountOfChat(key: string, chatId: number): TgAccount | undefined {
  const account = useAccount(key);
  const [asked, setAsked] = useState<TgAccount>();
  const [last, setLast] = useState<TgAccount>();
  const knows = useMaybe(account?.chats.revision, () => account!.chats.chats.has(chatId), false);
  useEffect(() => {
    if (!account || knows) return;
    const goOn = () => setAsked(account);
    account.client.invoke({ '@type': 'getChat', chat_id: chatId }).then(goOn, (failure) => failure instanceof TdClosedError || goOn());
  }, [account, knows, chatId]);
  const shown = knows || asked === account ? account : account && last;
  if (shown !== last) setLast(shown);
  return shown;
}

/** The chats of one chat list, for several accounts, one account after the other. */
export function useTelegramRows(list: TgList, keys: readonly string[]): readonly TgChatRow[] {
  useAccountViews();
  const { accounts } = useTelegram();
  const stores = useStable(keys.flatMap((key) => accounts?.get(key)?.chats ?? []));
  const revisions = useStores(stores.map(({ revision }) => revision));
  return useMemo(() => stores.flatMap((store) => store.rows(list)), [stores, revisions, list]);
}
