import { useEffect, useMemo } from 'react';
import { sizeLabel } from '../../core/labels';
import { t } from '../../i18n';
import { confirm } from '../../ui/confirm';
import { View } from '../../ui/kit';
import { Button, ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import { SectionTitle } from '../../ui/section-title';
import { useIsFocused } from '../../ui/stack';
import { useStore } from '../../ui/use-store';
import { accountPage } from '../account-page';
import type { MediaSettings } from '../files/media-settings';
import { Choice, Toggle } from '../setting-controls';
import { StorageSettings } from './storage-settings';

const KEEP_DAYS = [3, 7, 30, 0];
const GIB = 1024 ** 3;
const MOST_GIB = [1, 2, 5, 20];

/** The settings for the files that Telegram keeps on this computer. */
export const TgStorageScreen = accountPage(({ navigation, account }) => {
  const storage = useMemo(() => new StorageSettings(account), [account]);
  const settings = useStore(storage.settings);
  const usage = useStore(storage.usage);
  const { error, run } = useAction();
  const focused = useIsFocused();
  useEffect(() => {
    if (focused) void run(() => storage.load());
  }, [storage, run, focused]);
  const clear = () =>
    confirm(
      { title: t('tg_storage_clear'), message: t('tg_storage_clear_confirm'), action: t('tg_storage_clear') },
      () => void run(storage.clear),
    );
  return (
    <Screen top>
      {usage && <Hint>{t('tg_storage_used', { size: sizeLabel(usage.files), db: sizeLabel(usage.database) })}</Hint>}
      {settings && <Choices settings={settings} onChange={(next) => void run(() => storage.change(next))} />}
      <ErrorLine text={error} />
      {error && !settings && <Button kind="secondary" title={t('retry')} onPress={() => void run(() => storage.load())} />}
      <Button
        kind="secondary"
        title={t('tg_downloads_title')}
        onPress={() => navigation.navigate('TgDownloads', { account: account.key })}
      />
      <Button kind="danger" title={t('tg_storage_clear')} onPress={clear} />
    </Screen>
  );
});

interface ChoicesProps {
  settings: MediaSettings;
  onChange: (next: (old: MediaSettings) => MediaSettings) => void;
}

function Choices({ settings: { storage, auto }, onChange }: ChoicesProps) {
  const keep = (part: Partial<MediaSettings['storage']>) => onChange((old) => ({ ...old, storage: { ...old.storage, ...part } }));
  const load = (part: Partial<MediaSettings['auto']>) => onChange((old) => ({ ...old, auto: { ...old.auto, ...part } }));
  return (
    <>
      <Choice
        title={t('tg_storage_keep')}
        values={KEEP_DAYS}
        current={storage.keepDays}
        name={(days) => (days ? t('tg_storage_keep_days', { days }) : t('tg_storage_keep_forever'))}
        onPick={(keepDays) => keep({ keepDays })}
      />
      <Choice
        title={t('tg_storage_max')}
        values={MOST_GIB}
        current={storage.maxBytes / GIB}
        name={(gb) => t('tg_storage_gb', { gb })}
        onPick={(gb) => keep({ maxBytes: gb * GIB })}
      />
      <SectionTitle>{t('tg_storage_auto')}</SectionTitle>
      <View style={{ flex: 'none' }}>
        <Toggle title={t('tg_storage_auto_photos')} on={auto.photos} onChange={(photos) => load({ photos })} />
        <Toggle title={t('tg_storage_auto_cellular')} on={auto.onCellular} onChange={(onCellular) => load({ onCellular })} />
      </View>
    </>
  );
}
