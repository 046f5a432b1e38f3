import { t } from '../../../i18n';
import { stars, type td, type TgAccount } from '../../../tg-core';
import { Icon } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { MEDIA, MEDIA_MAX_WIDTH, TYPE } from '../../../ui/tokens';
import { boxOf, MediaBox, Miniature, type MediaSize } from '../media-box';
import { hasLink, openInTelegram, OpenInTelegramButton } from '../open-in-telegram';
import { openViewer } from '../open-viewer';
import { PhotoView } from '../photo-view';
import type { PropsOf } from '../props';
import { VideoView } from '../video-view';

const UNSEEN: MediaSize = { width: 500, height: 300 };

export function PaidMediaContent({ account, message, content }: PropsOf<'messagePaidMedia'>) {
  const label = t('tg_paid_media', { amount: stars(content.star_count) });
  const locked = content.media.some(({ '@type': type }) => type === 'paidMediaPreview' || type === 'paidMediaUnsupported');
  return (
    <View style={{ gap: 4 }}>
      {content.media.map((item, at) => (
        <PaidMediaItem
          key={at}
          account={account}
          message={message}
          item={item}
          label={label}
          onOpen={() => openViewer(account, message, at)}
        />
      ))}
      {locked && <OpenInTelegramButton account={account} message={message} title={t('tg_paid_unlock')} />}
    </View>
  );
}

export interface PaidMediaItemProps {
  account: TgAccount;
  message: td.message;
  item: td.PaidMedia;
  /** The price as text. */
  label: string;
  onOpen: () => void;
}

export function PaidMediaItem({ account, message, item, label, onOpen }: PaidMediaItemProps) {
  switch (item['@type']) {
    case 'paidMediaPhoto':
      return <PhotoView account={account} photo={item.photo} spoiler={false} onOpen={onOpen} />;
    case 'paidMediaVideo': {
      const { video } = item;
      return (
        <VideoView
          account={account}
          video={video.video}
          mini={video.minithumbnail}
          duration={video.duration}
          size={video}
          onOpen={onOpen}
        />
      );
    }
    default: {
      const preview = item['@type'] === 'paidMediaPreview' ? item : null;
      const press = hasLink(account, message) ? () => void openInTelegram(account, message) : undefined;
      return <LockedMediaTile label={label} size={preview ?? UNSEEN} mini={preview?.minithumbnail} onPress={press} />;
    }
  }
}

interface LockedMediaTileProps {
  label: string;
  size: MediaSize;
  mini: td.minithumbnail | undefined;
  onPress: (() => void) | undefined;
}

const LockedMediaTile = ({ label, size, mini, onPress }: LockedMediaTileProps) => (
  <MediaBox label={label} box={{ ...boxOf(size), maxHeight: MEDIA_MAX_WIDTH }} onPress={onPress}>
    <Miniature picture={mini} blur={20} />
    <View
      style={{
        position: 'absolute',
        inset: 0,
        width: 'fit-content',
        height: 'fit-content',
        margin: 'auto',
        flexDirection: 'row',
        alignItems: 'center',
        gap: 6,
        padding: '6px 12px',
        borderRadius: 16,
        backgroundColor: MEDIA.scrim,
      }}
    >
      <Icon name="lock" size={14} color={MEDIA.text} />
      <Text style={{ color: MEDIA.text, fontSize: TYPE.preview, fontWeight: 700 }}>{label}</Text>
    </View>
  </MediaBox>
);
