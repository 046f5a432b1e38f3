import { useEffect, useRef, useState, type ReactNode } from 'react';
import { services, sessionReady } from '../../../core/services';
import { formatTime, sizeLabel } from '../../../core/labels';
import { type FilePayload, shareDecrypted } from '../../../crypto';
import { t, type TextKey } from '../../../i18n';
import type { Navigation } from '../../../ui/stack';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { confirmOpenLink } from '../../../ui/open-link';
import { Button, ButtonRow, Hint } from '../../../ui/screen-kit';
import { Spinner } from '../../../ui/spinner';
import { focusRing, useTheme, webTransition } from '../../../ui/theme';
import { MOTION, TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import { ReceivedPicture } from '../../../ui/received-picture';
import { hostOf } from '../../messages/links';
import { mediaItemOf } from '../../files/media-items';
import type { MessageRow } from '../../messages/records';
import type { ChatInfo } from './chat-info';
import type { SharedTab } from './shared-loads';

export interface SharedProps {
  info: ChatInfo;
  navigation: Navigation;
  run: (action: () => Promise<unknown>) => unknown;
  onFailure: (failure: unknown) => void;
}

const TABS: readonly (readonly [SharedTab, TextKey])[] = [
  ['image', 'shared_media'],
  ['file', 'shared_files'],
  ['link', 'shared_links'],
];

/** The pictures, files and links that were sent in the chat. */
export function Shared({ info, navigation, run, onFailure }: SharedProps) {
  const { muted } = useTheme();
  const { shared, conversation } = info;
  const { tab, items, links, more, loading, known } = useStore(shared.state);
  useEffect(() => void shared.select('image').catch(onFailure), [shared, onFailure]);
  const save = (row: MessageRow, { type }: FilePayload) =>
    void run(async () => {
      const uri = await conversation.openAttachment(row);
      await shareDecrypted(services().files, sessionReady, uri, type);
    });
  const box = useRef<HTMLDivElement>(null);
  const [minHeight, setMinHeight] = useState(0);
  const select = (name: SharedTab) => {
    // Keep the height while a tab loads. This is the end of the panel: if it shrank, the tabs would move away from the pointer.
    const { top, bottom } = box.current!.getBoundingClientRect();
    setMinHeight(Math.min(bottom, window.innerHeight) - top);
    void run(() => shared.select(name));
  };
  const files = items.flatMap((row) => (row.payload?.t === 'file' || row.payload?.t === 'image' ? [{ row, payload: row.payload }] : []));
  const media = items.map(mediaItemOf).filter((item) => item !== null);
  const isEmpty = { image: media, file: files, link: links }[tab].length === 0;
  return (
    <View ref={box} data-testid="shared" style={{ flex: 'none', gap: 12, minHeight, padding: '8px 16px 16px' }}>
      <ButtonRow role="group">
        {TABS.map(([name, title]) => (
          <Button
            key={name}
            compact
            chosen={tab === name}
            kind={tab === name ? 'primary' : 'secondary'}
            title={t(title)}
            onPress={() => select(name)}
          />
        ))}
      </ButtonRow>
      {tab === 'image' && !isEmpty && (
        <View style={{ display: 'grid', gridTemplateColumns: 'repeat(3, 32%)', justifyContent: 'space-between', rowGap: 6 }}>
          {media.map((item, index) => (
            <Tile
              key={item.messageId}
              name={item.name}
              thumb={item.thumb}
              onPress={() => navigation.navigate('Media', { id: conversation.id, items: media, index })}
            />
          ))}
        </View>
      )}
      {tab === 'file' && !isEmpty && (
        <View>
          {files.map(({ row, payload }) => (
            <Row key={row.id} label={payload.name} onPress={() => save(row, payload)}>
              <FileLine payload={payload} at={row.created_at} />
            </Row>
          ))}
        </View>
      )}
      {tab === 'link' && !isEmpty && (
        <View>
          {links.map((link) => (
            <Row key={link} label={link} onPress={() => confirmOpenLink(link)}>
              <LinkLines link={link} />
            </Row>
          ))}
        </View>
      )}
      {isEmpty && known && !loading && <Hint>{t('shared_none')}</Hint>}
      {loading && !more && (
        <View style={{ height: 44, alignItems: 'center', justifyContent: 'center' }}>
          <Spinner color={muted} />
        </View>
      )}
      {more && <Button kind="link" title={t('shared_more')} busy={loading} onPress={() => void run(() => shared.loadMore())} />}
    </View>
  );
}

function Tile({ name, thumb, onPress }: { name: string; thumb: string | null; onPress: () => void }) {
  const { surface, accent, muted } = useTheme();
  return (
    <Pressable
      aria-label={name}
      title={name}
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...webTransition('opacity', MOTION.hover),
        aspectRatio: '1',
        alignItems: 'center',
        justifyContent: 'center',
        borderRadius: 6,
        outline: focused ? `2px solid ${accent}` : 'none',
        outlineOffset: 1,
        overflow: 'hidden',
        backgroundColor: surface,
        opacity: hovered ? 0.85 : 1,
      })}
    >
      {thumb ? <ReceivedPicture src={thumb} /> : <Icon name="image" size={24} color={muted} />}
    </Pressable>
  );
}

function Row({ label, onPress, children }: { label: string; onPress: () => void; children: ReactNode }) {
  const { line, hover, accent } = useTheme();
  return (
    <Pressable
      aria-label={label}
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...webTransition('background-color', MOTION.hover),
        ...focusRing(focused, accent),
        flex: 'none',
        padding: '10px 4px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: hovered ? hover : 'transparent',
      })}
    >
      {children}
    </Pressable>
  );
}

function FileLine({ payload: { name, size }, at }: { payload: FilePayload; at: number }) {
  const { text, muted, accent } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 8 }}>
      <Icon name="file" size={18} color={accent} />
      <Text lines={1} style={{ flex: 1, fontSize: 14, color: text }}>
        {name}
      </Text>
      <Text style={{ flex: 'none', fontSize: TYPE.small, fontVariantNumeric: 'tabular-nums', color: muted }}>
        {sizeLabel(size)} · {formatTime(at)}
      </Text>
    </View>
  );
}

function LinkLines({ link }: { link: string }) {
  const { text, muted } = useTheme();
  return (
    <View style={{ gap: 2 }}>
      <Text lines={1} style={{ fontSize: 14, fontWeight: 600, color: text }}>
        {hostOf(link)}
      </Text>
      <Text lines={1} style={{ fontSize: TYPE.preview, color: muted }}>
        {link}
      </Text>
    </View>
  );
}
