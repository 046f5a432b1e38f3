import { useState, type ReactNode } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { MAX_IG_ACCOUNTS, useIgAccounts } from '../../../instagram';
import { introSeen, MAX_ACCOUNTS, useAccountViews, useTelegram } from '../../../telegram';
import { ActionMenu } from '../../menus';
import { nav } from '../../nav';
import { watchUser } from '../../user-here';

/** Opens the Telegram accounts. The first time, an introduction opens instead. */
export async function addTelegram(): Promise<void> {
  const isHere = watchUser();
  const seen = await introSeen(services().session.user()?.id ?? 0);
  if (isHere()) nav.openSettings({ name: seen ? 'TgAccounts' : 'TgIntro' });
}
const addInstagram = () => nav.openSettings({ name: 'IgAccounts' });

/** The action of the "+" button beside the sources, and its menu. `add` is null if no account can be added. */
export function useAddAccount(): { add: (() => void) | null; chooser: ReactNode } {
  const [open, setOpen] = useState(false);
  const { accounts } = useTelegram();
  const telegram = useAccountViews().length < MAX_ACCOUNTS && accounts !== null;
  const instagram = useIgAccounts().length < MAX_IG_ACCOUNTS;
  if (!telegram && !instagram) return { add: null, chooser: null };
  const chooser = (
    <ActionMenu
      visible={open}
      title={t('ig_source_add_title')}
      items={[
        { title: t('ig_source_add_telegram'), onPress: () => void addTelegram() },
        { title: t('ig_source_add_instagram'), onPress: addInstagram },
      ]}
      onClose={() => setOpen(false)}
    />
  );
  const add = telegram && instagram ? () => setOpen(true) : telegram ? () => void addTelegram() : addInstagram;
  return { add, chooser };
}
