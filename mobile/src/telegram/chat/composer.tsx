import { useEffect, useMemo, useRef, useState } from 'react';
import type { LinkRef } from '../../core/link-targets';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { pickUploads, type TgAccount } from '../../tg-core';
import { ComposerCard, ComposerField, SendButton } from '../../ui/composer-card';
import { useEscapeLayer } from '../../ui/escape-layers';
import { canHaveFocus } from '../../ui/focus-layer';
import { Icon } from '../../ui/icon';
import { Pressable, Text, View } from '../../ui/kit';
import { ActionMenu } from '../../ui/menus';
import { useNavigation } from '../../ui/stack';
import { HeaderButton } from '../../ui/stack-header';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { BotKeyboard } from '../bots/bot-keyboard';
import { StickerPanel } from '../stickers/sticker-panel';
import { UnsentRecordings, VoiceButton } from '../voice/voice-button';
import { VoiceRecorder } from '../voice/voice-recorder';
import type { SendChoice, TgDraft } from './draft';
import type { ReplyContext, EditContext } from './draft-field';
import { previewLine, senderName } from './names';
import { showFailure } from './open-chat';
import { SendOptionsSheet } from './send-options';

export interface ComposerProps {
  account: TgAccount;
  chatId: number;
  draft: TgDraft;
  onEditLast: () => void;
  /** Opens a link that leads to a place in Telegram. */
  onLink: (link: LinkRef) => void;
}

/** The composer of a Telegram chat. */
export function Composer({ account, chatId, draft, onEditLast, onLink }: ComposerProps) {
  useLocale();
  const { text, selection, context, failure } = useStore(draft.state);
  const kind = useStore(account.chats.revision, () => account.chats.kind(chatId));
  const navigation = useNavigation();
  const field = useRef<HTMLTextAreaElement>(null);
  const [choosing, setChoosing] = useState(false);
  const [attaching, setAttaching] = useState(false);
  const [picking, setPicking] = useState(false);
  const [stickers, setStickers] = useState(false);
  const recorder = useMemo(() => new VoiceRecorder(), [draft]);
  const recording = useStore(recorder.seconds, (seconds) => seconds !== null);
  useEscapeLayer(context !== null, () => draft.clearContext());
  const topic = context?.message.id;
  const isRestored = context?.kind === 'reply' && context.isRestored;
  const suggested = useStore(draft.suggested);
  // Opening a chat moves the focus to the field, unless it is in a search field or a mini app.
  useEffect(() => {
    if (!document.activeElement?.matches('input, iframe')) field.current!.focus({ preventScroll: true });
  }, [draft, suggested]);
  // Starting a reply or an edit moves the focus to the field. If a reply ends or is restored, the focus stays, unless its element is gone.
  useEffect(() => {
    const isAsked = topic !== undefined && !isRestored;
    if (isAsked || !canHaveFocus(document.activeElement)) field.current!.focus({ preventScroll: true });
  }, [topic, isRestored]);

  const editing = context?.kind === 'edit' ? context : null;
  // The caption of a picture may be deleted in an edit, but the text of a text message may not.
  const blank = text.trim() === '' && (!editing || editing.message.content['@type'] === 'messageText');
  const send = (choice?: SendChoice) => {
    void draft.send(choice);
    field.current?.focus({ preventScroll: true });
  };
  const attach = (kind: 'any' | 'media') => {
    // Copying a large file takes seconds. Without a busy indicator the user would pick it again.
    setPicking(true);
    const files = pickUploads(draft.outgoing, kind).finally(() => setPicking(false));
    void draft.sendPicked(files).catch(showFailure);
  };
  const makePoll = () => navigation.navigate('TgPollCreate', { account: account.key, chat: chatId, topic: draft.topic });
  return (
    <>
      <ComposerCard
        above={
          <>
            <UnsentRecordings draft={draft} />
            {context && <ContextLine account={account} context={context} draft={draft} />}
            {failure && <Failure>{failure}</Failure>}
          </>
        }
        attach={!editing && <HeaderButton icon="plus" label={t('tg_attach')} size={20} busy={picking} onPress={() => setAttaching(true)} />}
        field={
          // A recording covers the field. Make it inert, so that a key press neither ends the recording nor changes the hidden text.
          <div inert={recording}>
            <ComposerField
              ref={field}
              text={text}
              selection={selection}
              label={t('tg_chat_message')}
              onChange={(next, at) => draft.change(next, at)}
              onSelection={(at) => draft.select(at)}
              onSend={() => send()}
              onEditLast={editing ? undefined : onEditLast}
            />
          </div>
        }
        extra={!editing && <HeaderButton icon="smile" label={t('tg_stickers')} size={20} onPress={() => setStickers(true)} />}
        action={
          recording || (text.trim() === '' && !editing) ? (
            <VoiceButton recorder={recorder} draft={draft} />
          ) : (
            <SendButton
              label={t('tg_chat_send')}
              disabled={blank || editing?.saving === true}
              onPress={() => send()}
              onMenu={editing ? undefined : () => setChoosing(true)}
            />
          )
        }
      />
      <BotKeyboard
        account={account}
        chatId={chatId}
        draft={draft}
        onLink={onLink}
        onChosen={() => field.current?.focus({ preventScroll: true })}
      />
      {stickers && <StickerPanel account={account} chatId={chatId} draft={draft} onClose={() => setStickers(false)} />}
      <ActionMenu
        visible={attaching}
        title={t('tg_attach')}
        items={[
          { title: t('tg_attach_library'), onPress: () => attach('media') },
          { title: t('tg_attach_file'), onPress: () => attach('any') },
          // Telegram allows no polls in a chat with one person.
          ...(kind === 'secret' || kind === 'private' ? [] : [{ title: t('tg_attach_poll'), onPress: makePoll }]),
        ]}
        onClose={() => setAttaching(false)}
      />
      <SendOptionsSheet visible={choosing} kind={kind} choose={send} onClose={() => setChoosing(false)} />
    </>
  );
}

const Failure = ({ children }: { children: string }) => (
  <Text role="alert" style={{ padding: '0 8px 8px', fontSize: TYPE.preview, color: useTheme().danger, overflowWrap: 'anywhere' }}>
    {children}
  </Text>
);

/** The message that is being replied to or edited, shown above the field. */
function ContextLine({ account, context, draft }: { account: TgAccount; context: ReplyContext | EditContext; draft: TgDraft }) {
  const { muted, text, accent } = useTheme();
  const { kind, message } = context;
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 8, padding: '0 0 8px 8px' }}>
      <View style={{ flex: 1, gap: 2, paddingLeft: 8, borderLeft: `3px solid ${accent}`, fontSize: TYPE.preview }}>
        <Text lines={1} style={{ color: accent }}>
          {kind === 'edit'
            ? t(context.isChangedElsewhere ? 'editing_changed' : 'tg_chat_editing')
            : t('tg_chat_replying', { name: senderName(account, message.sender_id) })}
        </Text>
        <Text lines={1} style={{ color: muted }}>
          {previewLine(account, message)}
        </Text>
      </View>
      {context.kind === 'reply' && (
        <Pressable
          role="checkbox"
          aria-checked={context.quoted}
          onPress={() => draft.setQuoted(!context.quoted)}
          style={({ focused }) => ({
            ...focusRing(focused, accent),
            flex: 'none',
            flexDirection: 'row',
            alignItems: 'center',
            gap: 4,
            padding: 6,
            fontSize: TYPE.preview,
            color: context.quoted ? text : muted,
          })}
        >
          <View style={{ width: 16, height: 16, border: `1px solid ${muted}`, borderRadius: 4 }}>
            {context.quoted && <Icon name="check" size={14} color={accent} />}
          </View>
          {t('tg_chat_quote')}
        </Pressable>
      )}
      <HeaderButton icon="x" label={t('cancel')} color={accent} onPress={() => draft.clearContext()} />
    </View>
  );
}
