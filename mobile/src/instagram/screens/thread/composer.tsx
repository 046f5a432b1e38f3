import { useEffect, useRef } from 'react';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { canAnswer, igMessageText, type IgOutgoing, sendMessage, type IgSendTarget, newDraft } from '../../../ig-core';
import { actionStyle, ComposerCard, ComposerField } from '../../../ui/composer-card';
import { useEscapeLayer } from '../../../ui/escape-layers';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { focusRing, useTheme } from '../../../ui/theme';
import { RADIUS, TYPE } from '../../../ui/tokens';
import { useTimedValue } from '../../../ui/use-timed-value';
import { useStore } from '../../../ui/use-store';
import { nextTry, pickOutgoingMedia } from '../../outgoing-media';

export interface IgComposerProps extends IgSendTarget {
  onSent: () => void;
  onError: (text: string) => void;
}

let sent = 0;
const newId = (file = '') => `local-${Date.now()}-${++sent}${file}`;

/** The message field of a thread. It is disabled once the reply window has closed. */
export function IgComposer({ session, sync, thread, onSent, onError }: IgComposerProps) {
  useLocale();
  const { muted, accent, accentFill, onAccent } = useTheme();
  const draft = session.store.draft(thread.id);
  const { text, selection, replyTo } = useStore(draft);
  const open = useTimedValue(() => canAnswer(session, thread, session.backend.now()));
  const field = useRef<HTMLTextAreaElement>(null);
  const clearReply = () => draft.set((old) => ({ ...old, replyTo: null }));
  useEscapeLayer(replyTo !== null, clearReply);
  useEffect(() => {
    if (replyTo || !document.activeElement?.matches('input')) field.current!.focus({ preventScroll: true });
  }, [replyTo, thread.id]);

  const send = async (outgoing: IgOutgoing, id = newId()) => {
    const sending = sendMessage({ session, sync, thread }, outgoing, id);
    onSent();
    const result = await sending;
    if (!result.ok) onError(t(result.key));
  };
  const sendText = () => {
    const trimmed = text.trim();
    if (trimmed === '' || !canAnswer(session, thread, session.backend.now())) return;
    draft.set(newDraft(''));
    void send({ kind: 'text', text: trimmed, ...(replyTo && { replyTo: replyTo.id }) });
  };
  const attach = async () => {
    try {
      const picked = await pickOutgoingMedia();
      if (!picked) return;
      const file = `-${picked.name}`;
      await send(picked.media, nextTry({ session, sync, thread }, file) ?? newId(file));
    } catch {
      onError(t('ig_error_generic'));
    }
  };
  const ready = open && text.trim() !== '';
  return (
    <ComposerCard
      above={
        replyTo && (
          <Pressable
            title={t('cancel')}
            onPress={clearReply}
            style={({ focused }) => ({
              ...focusRing(focused, accent),
              flexDirection: 'row',
              alignItems: 'center',
              gap: 8,
              padding: '0 0 8px 8px',
            })}
          >
            <Text lines={1} style={{ flex: 1, paddingLeft: 8, borderLeft: `3px solid ${accent}`, fontSize: TYPE.preview, color: muted }}>
              {t('ig_menu_reply')}: {igMessageText(replyTo)}
            </Text>
            <Icon name="x" size={18} color={accent} />
          </Pressable>
        )
      }
      attach={
        <Pressable
          aria-label={t('ig_composer_attach')}
          title={t('ig_composer_attach')}
          disabled={!open}
          onPress={() => void attach()}
          style={({ focused }) => ({
            ...focusRing(focused, accent),
            width: 42,
            height: 40,
            alignItems: 'center',
            justifyContent: 'center',
            borderRadius: RADIUS.control,
            opacity: open ? 1 : 0.4,
          })}
        >
          <Icon name="image" color={muted} />
        </Pressable>
      }
      field={
        <View inert={!open} style={{ opacity: open ? 1 : 0.5 }}>
          <ComposerField
            ref={field}
            text={text}
            selection={selection}
            label={t('ig_composer_placeholder')}
            onChange={(next, at) => {
              sync?.activity();
              draft.set((old) => ({ ...old, text: next, selection: at }));
            }}
            onSelection={(at) => draft.set((old) => ({ ...old, selection: at }))}
            onSend={sendText}
          />
        </View>
      }
      action={
        <Pressable
          aria-label={t('tg_chat_send')}
          disabled={!ready}
          onPress={() => {
            sendText();
            field.current?.focus({ preventScroll: true });
          }}
          style={({ focused, pressed }) => ({
            ...actionStyle(focused, accent),
            backgroundColor: accentFill,
            opacity: ready ? (pressed ? 0.85 : 1) : 0.5,
          })}
        >
          <Icon name="send" size={18} color={onAccent} />
        </Pressable>
      }
    />
  );
}
