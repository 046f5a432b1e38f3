import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useIsFocused, useIsScreenVisible, useScreenOptions, type ScreenProps } from '../../../ui/stack';
import { View } from '../../../ui/kit';
import { MediaFile, MediaNotice } from '../../../ui/media-file';
import { listenArrows, StepButton } from '../../../ui/media-steps';
import { MEDIA } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import { openFile } from '../../sending/attachments';
import type { MediaItem } from '../../files/media-items';
import { MediaPlaceholder } from './media-placeholder';
import { ShareButton } from './share-button';
import { Viewer } from './viewer';

export interface MediaParams {
  /** The conversation. */
  id: string;
  items: readonly MediaItem[];
  /** The item shown first. */
  index: number;
}

function viewerOf({ id, items, index }: MediaParams): Viewer {
  const { api, files } = services();
  return new Viewer(items, index, { open: (item) => openFile(api, files, id, item.messageId, item), discard: files.discard });
}

/** A chat's pictures and videos, one at a time. */
export function MediaScreen({ route: { params } }: ScreenProps<MediaParams>) {
  useLocale();
  const viewer = useMemo(() => viewerOf(params), [params]);
  useEffect(() => viewer.open(), [viewer]);
  const { items } = viewer;
  const { index, uris, error } = useStore(viewer.state);
  const item = items[index];
  const uri = item && uris.get(item.messageId);
  const right = useMemo(
    () => uri && <ShareButton uri={uri} type={item.type} onFailure={(failure) => viewer.fail(failure)} />,
    [uri, item, viewer],
  );
  useScreenOptions({ title: items.length > 1 ? t('media_position', { at: index + 1, total: items.length }) : item?.name, right });

  const focused = useIsFocused();
  const inSight = useIsScreenVisible();
  useLayoutEffect(() => (inSight ? listenArrows((step) => viewer.show(viewer.state.get().index + step)) : undefined), [inSight, viewer]);
  const pages = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    pages.current!.scrollLeft = index * pages.current!.getBoundingClientRect().width;
  }, [index, focused]);
  const step = (to: number) => {
    // At either end the pressed button disappears. Move the focus first, or it would go back to the start of the page.
    if (to === 0 || to === items.length - 1) pages.current!.focus({ preventScroll: true });
    viewer.show(to);
  };
  return (
    <View style={{ flex: 1, backgroundColor: MEDIA.background }}>
      <View
        ref={pages}
        data-testid="media-pages"
        tabIndex={-1}
        onScrollEnd={({ currentTarget: box }) => viewer.show(Math.round(box.scrollLeft / box.getBoundingClientRect().width))}
        style={{
          flex: 1,
          // While the window shrinks, the width can be 0 for a moment, and the scroll position would be lost.
          minWidth: 1,
          flexDirection: 'row',
          overflow: 'auto hidden',
          scrollSnapType: 'x mandatory',
          scrollbarWidth: 'none',
          outline: 'none',
        }}
      >
        {items.map((each, at) => (
          <View
            key={each.messageId}
            inert={at !== index}
            style={{ flex: 'none', width: '100%', overflow: 'hidden', scrollSnapAlign: 'start', scrollSnapStop: 'always' }}
          >
            {Math.abs(at - index) <= 1 && <Page item={each} uri={uris.get(each.messageId)} current={focused && at === index} />}
          </View>
        ))}
      </View>
      {index > 0 && <StepButton side="left" label={t('media_previous')} onPress={() => step(index - 1)} />}
      {index < items.length - 1 && <StepButton side="right" label={t('media_next')} onPress={() => step(index + 1)} />}
      {error && <MediaNotice>{error}</MediaNotice>}
    </View>
  );
}

function Page({ item, uri, current }: { item: MediaItem; uri: string | undefined; current: boolean }) {
  // A video must not keep playing out of sight.
  const shown = uri !== undefined && (current || !item.type.startsWith('video/'));
  return shown ? <MediaFile key={uri} uri={uri} name={item.name} type={item.type} /> : <MediaPlaceholder item={item} current={current} />;
}
