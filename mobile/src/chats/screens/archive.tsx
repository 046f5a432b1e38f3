import { useEffect, useMemo, useState } from 'react';
import { services } from '../../core/services';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { ChatRowView } from '../list/chat-row';
import { useRowWindow } from '../../ui/row-window';
import { useIsFocused, useScreenOptions, type ScreenProps } from '../../ui/stack';
import { Pressable, View } from '../../ui/kit';
import { NoRows } from '../../ui/plain-list';
import { ErrorLine, useAction } from '../../ui/screen-kit';
import { focusRing, useTheme, webTransition } from '../../ui/theme';
import { MOTION, SIZE } from '../../ui/tokens';
import { loadArchived, type ArchivePage } from '../list/chat-settings';
import { rowTitle } from '../list/row-texts';

/** The archived team chats, which the chat list leaves out. */
export function ArchiveScreen({ route, navigation }: ScreenProps) {
  useLocale();
  const { hover, accent } = useTheme();
  const [archive, setArchive] = useState<ArchivePage | null>(null);
  const { error, run } = useAction();
  const focused = useIsFocused();
  useScreenOptions({ title: t('archive_title') });
  useEffect(() => {
    // Load again when the user returns from a chat, which may have been unarchived there, and when the archive is opened again.
    const { api, chats } = services();
    if (focused) void run(async () => setArchive(await loadArchived(api, chats)));
  }, [focused, route, run]);

  const rows = archive?.rows ?? [];
  const heights = useMemo(() => rows.map(() => SIZE.rowPhone), [rows.length]);
  const { box, body, starts, total, shown, onScroll } = useRowWindow(heights);
  return (
    <View ref={box} onScroll={onScroll} style={{ flex: 1, overflowY: 'auto' }}>
      <View style={{ flex: 'none', padding: error ? '12px 20px' : 0 }}>
        <ErrorLine text={error} />
      </View>
      {archive && rows.length === 0 && <NoRows loading={false} text={t('archive_empty')} />}
      <View ref={body} style={{ flex: 'none', height: total }}>
        {shown.map((at) => {
          const row = rows[at]!;
          return (
            <Pressable
              key={row.id}
              aria-label={rowTitle(row)}
              onPress={() => navigation.navigate('Chat', { id: row.id })}
              style={({ hovered, focused: ringed }) => ({
                ...webTransition('background-color', MOTION.hover),
                ...focusRing(ringed, accent),
                position: 'absolute',
                insetInline: 0,
                top: starts[at],
                backgroundColor: hovered ? hover : 'transparent',
              })}
            >
              <ChatRowView row={row} preview={archive!.previews[row.id] ?? ''} avatars={archive!.avatars} />
            </Pressable>
          );
        })}
      </View>
    </View>
  );
}
