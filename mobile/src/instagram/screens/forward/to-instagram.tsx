import { useEffect, useRef, useState } from 'react';
import { CopyGuard, type ForwardDraft, stripFormatting, takeDraft } from '../../../chats';
import { MAX_FILE_BYTES } from '../../../core/limits';
import { Alert } from '../../../desktop/alert';
import { nativeFiles } from '../../../desktop/files';
import { errorText, t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { canAnswer, type IgDirectThread, type IgOutgoing, sendAgain, type Sending, sendMessage } from '../../../ig-core';
import { View } from '../../../ui/kit';
import { nav } from '../../../ui/nav';
import { Button, ErrorLine, Hint, Screen, Title } from '../../../ui/screen-kit';
import type { Navigation, ScreenProps } from '../../../ui/stack';
import { useTheme } from '../../../ui/theme';
import { useMoment } from '../../../ui/use-moment';
import { useIgAccounts, useIgThreads, useInstagram } from '../../hooks';
import { toJpeg } from '../../outgoing-media';
import { IgThreadRowView } from '../../thread-row';
import { PickList } from './pick-list';

/** Shares a team message with somebody on Instagram, after a warning. */
export function IgForwardToInstagramScreen({ route, navigation }: ScreenProps<{ draft: string }>) {
  // A draft is given out once, and React may begin a screen twice.
  const [draft] = useState(() => takeDraft(route.params.draft));
  const [warned, setWarned] = useState(false);
  useEffect(() => {
    if (!draft) navigation.goBack();
  }, [draft, navigation]);
  if (!draft) return null;
  if (!warned) return <Warning onGo={() => setWarned(true)} onCancel={navigation.goBack} />;
  return <Share draft={draft} navigation={navigation} />;
}

function Warning({ onGo, onCancel }: { onGo: () => void; onCancel: () => void }) {
  useLocale();
  return (
    <Screen>
      <Title>{t('ig_fwd_warning_title')}</Title>
      <Hint>{t('ig_fwd_warning')}</Hint>
      <Button title={t('ig_fwd_continue')} onPress={onGo} />
      <Button kind="secondary" title={t('cancel')} onPress={onCancel} />
    </Screen>
  );
}

/** The picture first, then the words. Null when the user has left meanwhile. */
async function contentOf({ file, text }: ForwardDraft, guard: CopyGuard): Promise<IgOutgoing[] | null> {
  const parts: IgOutgoing[] = [];
  if (file) {
    if (!guard.hold(await file.open())) return null;
    const copy = guard.handOver()!;
    try {
      const picture = new Blob([new Uint8Array(await nativeFiles.read(copy, MAX_FILE_BYTES))]);
      parts.push({ kind: 'image', bytes: (await toJpeg(picture)).bytes, mime: 'image/jpeg' });
    } finally {
      void nativeFiles.discard(copy);
    }
  }
  const words = stripFormatting(text ?? '').trim();
  if (words) parts.push({ kind: 'text', text: words });
  return parts;
}

interface Part {
  outgoing: IgOutgoing;
  localId: string;
  state: 'new' | 'failed' | 'sent';
}

class ShareFailed extends Error {}

/** What goes into each thread. Pressed again, a thread gets what is missing there. */
class Sharing {
  readonly #guard = new CopyGuard((uri) => void nativeFiles.discard(uri));
  readonly #draft: ForwardDraft;
  readonly #threads = new Map<string, Part[]>();
  #content: IgOutgoing[] | null = null;

  constructor(draft: ForwardDraft) {
    this.#draft = draft;
  }

  /** False when the user has left meanwhile. */
  async send(to: Sending): Promise<boolean> {
    this.#content ??= await contentOf(this.#draft, this.#guard);
    if (!this.#content) return false;
    const key = `${to.thread.account}/${to.thread.id}`;
    const now = Date.now();
    const parts =
      this.#threads.get(key) ?? this.#content.map((outgoing): Part => ({ outgoing, localId: `fwd-${now}-${outgoing.kind}`, state: 'new' }));
    this.#threads.set(key, parts);
    for (const part of parts) {
      if (part.state === 'sent') continue;
      const send = part.state === 'failed' ? sendAgain : sendMessage;
      const result = await send(to, part.outgoing, Date.now(), part.localId);
      part.state = result.ok ? 'sent' : 'failed';
      if (!result.ok) throw new ShareFailed(t(result.key));
    }
    return true;
  }

  leave = (): void => this.#guard.leave();
}

function Share({ draft, navigation }: { draft: ForwardDraft; navigation: Navigation }) {
  useLocale();
  const { panel } = useTheme();
  const { accounts, syncs } = useInstagram();
  const threads = useIgThreads(useIgAccounts().map(({ key }) => key));
  const [sharing] = useState(() => new Sharing(draft));
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const here = useRef(true);
  useEffect(() => {
    here.current = true;
    return () => {
      here.current = false;
      sharing.leave();
    };
  }, [sharing]);
  // Threads close while one chooses.
  useMoment(() => Math.floor(Date.now() / 60_000));
  const isClosed = (thread: IgDirectThread) => {
    const session = accounts.get(thread.account);
    return !session || !canAnswer(session, thread, Date.now());
  };

  const share = async ({ account, id }: IgDirectThread) => {
    const session = accounts.get(account);
    const sync = syncs.get(account) ?? null;
    if (!session) return;
    setBusy(true);
    setError(null);
    try {
      // Only the messages tell when the other side last wrote, if the last word was ours.
      if (session.store.messagesCursor(id) === undefined) await sync?.loadMessages(id);
      const thread = session.store.thread(id);
      if (!thread || isClosed(thread)) throw new ShareFailed(t('ig_fwd_window_closed'));
      if (!(await sharing.send({ session, sync, thread })) || !here.current) return;
      navigation.goBack();
      nav.openChat({ kind: 'ig', account, thread: id });
    } catch (failure) {
      const text = failure instanceof ShareFailed ? failure.message : errorText(failure);
      // Whoever went on with something else would take it for sent.
      if (!here.current) return Alert.alert(t('ig_fwd_to_instagram'), text);
      setError(text);
      setBusy(false);
    }
  };
  return (
    <View style={{ flex: 1, backgroundColor: panel }}>
      <View style={{ flex: 'none', gap: 8, padding: '12px 16px' }}>
        <Hint>{busy ? t('ig_fwd_sending') : t('ig_fwd_pick_thread')}</Hint>
        <ErrorLine text={error} />
      </View>
      <PickList
        items={threads}
        keyOf={({ account, id }) => `${account}/${id}`}
        draw={(thread) => <IgThreadRowView thread={thread} variant="desktop" />}
        dimmed={isClosed}
        disabled={busy}
        onPick={(thread) => void share(thread)}
      />
    </View>
  );
}
