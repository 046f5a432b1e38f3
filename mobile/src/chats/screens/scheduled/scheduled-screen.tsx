import { useEffect, useState } from 'react';
import { formatDateTime } from '../../../core/labels';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useScreenOptions, type Navigation, type ScreenProps } from '../../../ui/stack';
import { useEscapeLayer } from '../../../ui/escape-layers';
import { Icon } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { Button, ButtonRow, ErrorLine, Field, Hint, useAction } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { RADIUS, TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import { outbox } from '../../outbox/current';
import { destinationKey } from '../../outbox/entry';
import { useKeptFormText } from '../../outbox/kept-form-text';
import type { Conversation } from '../../conversation/conversation';
import { conversationAt, openConversations } from '../../conversation/open-conversations';
import { SchedulePicker } from '../chat/schedule-picker';
import { scheduledLabel, type ScheduledItem, timeOf } from './scheduled-list';
import { useConversation, useScheduled } from './use-scheduled';

/** The user's scheduled messages in the open chat. */
export function ScheduledScreen({ route, navigation }: ScreenProps<{ id: string }>) {
  useLocale();
  const { background } = useTheme();
  const { id } = route.params;
  // Take the chat itself, not one of its threads: messages sent from here would go to the thread.
  const opened = useStore(openConversations, () => conversationAt(id));
  const conversation = useConversation(id, opened);
  useScreenOptions({ title: t('scheduled_title') });
  return (
    <View style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', gap: 12, padding: 16, backgroundColor: background }}>
      <Messages key={`${conversation.id}:${conversation.topic}`} conversation={conversation} navigation={navigation} />
    </View>
  );
}

interface Edit {
  id: string;
  /** The new text, and the text that it replaces. */
  text?: string;
  from?: string;
  /** The new time, if one was picked. */
  time?: Date;
}

const textOf = ({ payload }: ScheduledItem) => (payload?.t === 'text' ? payload.text : '');

function Messages({ conversation, navigation }: { conversation: Conversation; navigation: Navigation }) {
  const { busy, error, run } = useAction();
  const { list, items, known, loadError } = useScheduled(conversation);
  const [edit, setEdit] = useState<Edit | null>(null);
  const [picking, setPicking] = useState(false);
  const change = (part: Partial<Edit>) => setEdit((old) => old && { ...old, ...part });

  // The message may be sent while the user is still editing it. The outbox then keeps the new text as an unsent message.
  const edited = items.find(({ row }) => row.id === edit?.id);
  const isGone = edit !== null && known && !busy && !edited;
  const isChanged = edit?.text !== undefined && edit.text !== edit.from;
  useEffect(() => {
    if (isGone && isChanged) outbox().keep(conversation, edit.text!);
  }, [isGone]);
  const { id, text, from } = edit ?? {};
  useKeptFormText(
    `scheduled:${destinationKey(conversation)}`,
    isChanged && !busy && !isGone ? JSON.stringify({ id, text, from }) : '',
    (kept) => setEdit(JSON.parse(kept) as Edit),
  );
  useEscapeLayer(edit !== null && !isGone, () => setEdit(null));

  const sendNow = async (item: ScheduledItem) => {
    await list.sendNow(item);
    navigation.goBack();
  };
  const save = async (item: ScheduledItem, { text, from, time }: Edit) => {
    await list.edit(item, { text: text === from ? undefined : text, time });
    setEdit(null);
  };
  return (
    <>
      <ErrorLine text={error ?? loadError} />
      {known && items.length === 0 && <Hint>{t('scheduled_none')}</Hint>}
      {items.map((item) =>
        edit?.id === item.row.id ? (
          <Card key={item.row.id}>
            <Field
              label={t('scheduled_edit')}
              value={edit.text ?? textOf(item)}
              onText={(text) => change({ text, from: textOf(item) })}
              rows={5}
              autoFocus
            />
            <Button
              kind="secondary"
              title={t('scheduled_time', { time: formatDateTime(Math.floor((edit.time ?? timeOf(item.row)).getTime() / 1000)) })}
              onPress={() => setPicking(true)}
            />
            <Button title={t('scheduled_save')} busy={busy} onPress={() => run(() => save(item, edit))} />
          </Card>
        ) : (
          <Card key={item.row.id}>
            <Label item={item} />
            <SendStatus item={item} />
            <ButtonRow>
              <Button compact title={t('scheduled_send_now')} disabled={busy || !item.payload} onPress={() => run(() => sendNow(item))} />
              {item.payload?.t === 'text' && (
                <Button compact kind="secondary" title={t('scheduled_edit')} disabled={busy} onPress={() => setEdit({ id: item.row.id })} />
              )}
              <Button compact kind="danger" title={t('scheduled_delete')} disabled={busy} onPress={() => run(() => list.remove(item))} />
            </ButtonRow>
          </Card>
        ),
      )}
      {picking && edit && edited && (
        <SchedulePicker
          initial={edit.time ?? timeOf(edited.row)}
          onCancel={() => setPicking(false)}
          onPick={(seconds) => {
            setPicking(false);
            change({ time: new Date(seconds * 1000) });
          }}
        />
      )}
    </>
  );
}

function Card({ children }: { children: React.ReactNode }) {
  const { border, surface } = useTheme();
  return (
    <View
      role="group"
      style={{ flex: 'none', gap: 10, padding: 12, border: `1px solid ${border}`, borderRadius: RADIUS.bubble, backgroundColor: surface }}
    >
      {children}
    </View>
  );
}

function Label({ item }: { item: ScheduledItem }) {
  const { text, muted } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 6 }}>
      {!item.payload && <Icon name="lock" size={14} color={muted} />}
      <Text style={{ flex: 1, overflowWrap: 'anywhere', whiteSpace: 'pre-wrap', fontSize: TYPE.message, lineHeight: '20px', color: text }}>
        {scheduledLabel(item)}
      </Text>
    </View>
  );
}

/** The time at which the message will be sent, or the reason why it was not. */
function SendStatus({ item: { row, topicGone } }: { item: ScheduledItem }) {
  const { muted, danger } = useTheme();
  const reason = () => (topicGone ? t('scheduled_failed_topic') : t('scheduled_failed'));
  return (
    <Text style={{ fontSize: TYPE.preview, lineHeight: '18px', color: row.failed ? danger : muted }}>
      {row.failed ? reason() : t('scheduled_for', { time: formatDateTime(row.send_at) })}
    </Text>
  );
}
