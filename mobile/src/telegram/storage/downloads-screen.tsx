import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { sizeLabel } from '../../core/labels';
import { Poller } from '../../core/poller';
import { services } from '../../core/services';
import { withoutDirectionMarks } from '../../crypto';
import { localUri } from '../../desktop/files-address';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { fileState, messagePreview, previewText, shortName, type td, type TgAccount } from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { Button, ButtonRow, Hint, Screen } from '../../ui/screen-kit';
import { useIsFocused, type ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { showFailure } from '../chat/open-chat';
import { useAccount } from '../hooks';
import { downloadActions, listDownloads, messageFile, pauseDownload, removeDownload, type DownloadAction } from './downloads';

const EVERY_MS = 2000;
const ignore = () => {};

/** The downloads of a Telegram account, finished or not. */
export function TgDownloadsScreen({ route }: ScreenProps<{ account: string }>) {
  useLocale();
  const account = useAccount(route.params.account);
  return account && <Downloads key={account.key} account={account} />;
}

function Downloads({ account }: { account: TgAccount }) {
  const { entries, refresh } = useDownloads(account);
  return (
    <Screen top>
      {entries?.length === 0 && <Hint>{t('tg_downloads_empty')}</Hint>}
      {entries?.map((entry) => (
        <DownloadRow key={entry.file_id} account={account} entry={entry} onChange={refresh} />
      ))}
    </Screen>
  );
}

/** Polls the list of downloads while the screen is visible. */
function useDownloads({ client }: TgAccount) {
  const [entries, setEntries] = useState<readonly td.fileDownload[] | null>(null);
  const focused = useIsFocused();
  const turn = useRef(0);
  const refresh = useCallback(async () => {
    const now = ++turn.current;
    const found = await listDownloads(client);
    if (now === turn.current) setEntries(found);
  }, [client]);
  useEffect(() => {
    if (!focused) return;
    refresh().catch(ignore);
    const poller = new Poller(refresh, EVERY_MS);
    poller.start();
    return () => {
      poller.stop();
      turn.current++;
    };
  }, [refresh, focused]);
  return { entries, refresh };
}

/** Returns the current state of the file. After a start, TDLib sends it only as a part of its message. */
function useDownloadedFile({ core }: TgAccount, { file_id: id, message }: td.fileDownload): td.file | null {
  const watch = useCallback((listener: () => void) => core.watchFile(id, listener), [core, id]);
  const told = useSyncExternalStore(watch, () => core.files.get(id));
  const own = messageFile(message);
  return told ?? (own?.id === id ? own : null);
}

interface DownloadRowProps {
  account: TgAccount;
  entry: td.fileDownload;
  onChange: () => Promise<void>;
}

function DownloadRow({ account, entry, onChange }: DownloadRowProps) {
  const { text, muted, line } = useTheme();
  const { client, core, chats } = account;
  const { file_id: id, message, is_paused } = entry;
  const file = useDownloadedFile(account, entry);
  const state = file && fileState(file);
  const { content } = message;
  const preview = messagePreview(message, { group: false, senderName: shortName({ core, chats: chats.chats }) });
  const name = content['@type'] === 'messageDocument' ? withoutDirectionMarks(content.document.file_name) : previewText(preview);

  const after = (change: Promise<unknown>) => void change.then(onChange).catch(ignore);
  const pause = () => after(pauseDownload(client, id, !is_paused));
  const does: Record<DownloadAction, () => void> = {
    open: () => void services().files.share(localUri(state!.path!), 'application/octet-stream').catch(showFailure),
    pause,
    resume: pause,
    remove: () => after(removeDownload(client, id, false)),
  };
  const titles = {
    open: 'tg_media_open',
    pause: 'tg_downloads_pause',
    resume: 'tg_downloads_resume',
    remove: 'tg_downloads_remove',
  } as const;
  return (
    <View role="group" aria-label={name} style={{ flex: 'none', gap: 4, paddingBottom: 12, borderBottom: `1px solid ${line}` }}>
      <Text style={{ fontSize: 15, fontWeight: 700, overflowWrap: 'anywhere', color: text }}>{name}</Text>
      {state && (
        <Text style={{ fontSize: 13, fontVariantNumeric: 'tabular-nums', color: muted }}>
          {`${sizeLabel(state.downloaded)} / ${sizeLabel(state.size)}`}
        </Text>
      )}
      <ButtonRow style={{ marginTop: 4, maxWidth: 280 }}>
        {downloadActions(entry, file).map((action) => (
          <Button key={action} compact kind={action === 'remove' ? 'link' : 'secondary'} title={t(titles[action])} onPress={does[action]} />
        ))}
      </ButtonRow>
    </View>
  );
}
