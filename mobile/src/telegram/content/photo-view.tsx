import type { CSSProperties } from 'react';
import { localUri } from '../../desktop/files-address';
import { t } from '../../i18n';
import { bestPhoto, isOriginal } from '../../tg-core/content';
import type { td, TgAccount } from '../../tg-core';
import { SentPicture } from '../../ui/sent-picture';
import { useFile } from '../files/use-file';
import { boxOf, COVER, MediaBox, Miniature, Progress, Sign } from './media-box';

const UNKNOWN = { width: 240, height: 240 };
/** Enough for the widest window: a resize needs no other file. */
const SHARPEST = 800;
/** Telegram takes no photo with more pixels. The user's own is shown from its file until it is sent. */
const LARGEST = 5000 ** 2;

export interface PhotoViewProps {
  account: TgAccount;
  photo: td.photo;
  /** Hides what it shows until it is opened. */
  spoiler: boolean;
  /** Absent for a picture that isn't pressed. */
  onOpen?: () => void;
  /** In place of a box of its own shape. */
  box?: CSSProperties;
}

export function PhotoView({ account, photo, spoiler, onOpen, box }: PhotoViewProps) {
  const size = bestPhoto(photo.sizes, SHARPEST);
  const file = useFile(account, size?.photo, 'photo');
  // One's own picture doesn't go blank while it comes back from the server.
  const original = useFile(account, photo.sizes.find(isOriginal)?.photo, null);
  const path = file.path ?? original.path;
  return (
    <MediaBox label={t('tg_preview_photo')} box={box ?? boxOf(size ?? UNKNOWN)} onPress={onOpen}>
      <Miniature picture={photo.minithumbnail} blur={spoiler ? 30 : 4} />
      {path !== null && !spoiler && <SentPicture src={localUri(path)} style={COVER} most={LARGEST} />}
      {spoiler && <Sign icon="image" />}
      <Progress file={file} />
    </MediaBox>
  );
}
