import { useEffect, useState } from 'react';
import { services } from '../../../../core/services';
import { formatTime } from '../../../../core/labels';
import { t } from '../../../../i18n';
import { useLocale } from '../../../../i18n/use-locale';
import { Pressable, Text, View } from '../../../kit';
import { NoRows, useLoadMore } from '../../../plain-list';
import { Button, ErrorLine, useAction } from '../../../screen-kit';
import { rowStyle, useTheme } from '../../../theme';
import { useTimedValue } from '../../../use-timed-value';
import { useStore } from '../../../use-store';
import { useScreenOptions, type ScreenProps } from '../../../stack';
import {
  alertTarget,
  alertTitle,
  isSystemMessage,
  NotificationsService,
  systemMessagePreview,
  systemMessageText,
  type AlertRow,
} from './alerts';

/** The list of the site's alerts. */
export function NotificationsScreen({ navigation }: ScreenProps) {
  useLocale();
  const [feed] = useState(() => new NotificationsService(services().api));
  const { rows, unread, loading } = useStore(feed.state);
  const { error, run } = useAction();
  useScreenOptions({ title: t('alerts_title') });
  useEffect(() => void run(() => feed.load(true)), [feed, run]);

  const end = useLoadMore(() => {
    const page = feed.load();
    void run(() => page);
    return page;
  }, rows);

  const open = (row: AlertRow) => {
    const target = alertTarget(row);
    switch (target?.kind) {
      case 'system':
        return navigation.navigate('SystemMessage', { id: row.id, text: row.body ?? '', created_at: row.created_at });
      case 'chat':
        return navigation.navigate('Chat', { id: target.conversationId });
      case 'direct': {
        const chat = services()
          .chats.list.get()
          .rows.find(({ type, peer }) => type === 'direct' && peer?.id === target.userId);
        if (chat) navigation.navigate('Chat', { id: chat.id });
      }
    }
  };

  return (
    <View {...end} style={{ flex: 1, overflowY: 'auto' }}>
      <View style={{ flex: 'none', padding: error ? '12px 24px' : 0 }}>
        <ErrorLine text={error} />
      </View>
      {unread > 0 && <Button kind="link" title={t('alerts_mark_all')} onPress={() => run(() => feed.markRead(null))} />}
      {rows.map((row) => (
        <AlertLine key={row.id} row={row} onPress={() => open(row)} />
      ))}
      {(loading || (rows.length === 0 && !error)) && <NoRows loading={loading} text={t('alerts_empty')} />}
    </View>
  );
}

function AlertLine({ row, onPress }: { row: AlertRow; onPress: () => void }) {
  const { text, muted, line, accent, hover } = useTheme();
  const time = useTimedValue(() => formatTime(row.created_at));
  const title = alertTitle(row);
  const news = !row.read;
  return (
    <Pressable
      onPress={onPress}
      style={({ hovered, pressed, focused }) => ({
        ...rowStyle(focused, accent),
        gap: 12,
        padding: '12px 24px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: hovered ? hover : news ? `${accent}14` : 'transparent',
        opacity: pressed ? 0.7 : 1,
      })}
    >
      <View style={{ flex: 1, gap: 3 }}>
        <Text style={{ fontSize: 14, lineHeight: '20px', fontWeight: news ? 700 : 500, color: text }}>{title}</Text>
        {isSystemMessage(row) && (
          <Text style={{ fontSize: 13, lineHeight: '18px', whiteSpace: 'pre-line', overflowWrap: 'anywhere', color: text }}>
            {systemMessagePreview(row.body)}
          </Text>
        )}
        <Text style={{ fontSize: 12, color: muted }}>{time}</Text>
      </View>
      {news && (
        <View
          data-testid="news"
          className="level"
          role="img"
          aria-label={t('shell_folder_unread')}
          style={{ flex: 'none', width: 9, height: 9, borderRadius: '50%', backgroundColor: accent }}
        />
      )}
    </Pressable>
  );
}

/** A system message in full. */
export function SystemMessageScreen({ route }: ScreenProps<{ id: string; text: string; created_at: number }>) {
  useLocale();
  const { text, muted } = useTheme();
  const time = useTimedValue(() => formatTime(route.params.created_at));
  useScreenOptions({ title: t('alerts_system_title') });
  return (
    <View style={{ flex: 1, gap: 8, padding: 24, overflowY: 'auto' }}>
      <Text style={{ flex: 'none', fontSize: 12, color: muted }}>{time}</Text>
      <Text
        style={{
          flex: 'none',
          fontSize: 15,
          lineHeight: '22px',
          whiteSpace: 'pre-wrap',
          overflowWrap: 'anywhere',
          userSelect: 'text',
          color: text,
        }}
      >
        {systemMessageText(route.params.text)}
      </Text>
    </View>
  );
}
