import type { CSSProperties } from 'react';
import { localUri } from '../../desktop/files-address';
import { t } from '../../i18n';
import { bestPhoto, isOriginal } from '../../tg-core/content';
import type { td, TgAccount } from '../../tg-core';
import { ReceivedPicture } from '../../ui/received-picture';
import { useFile } from '../files/use-file';
import { boxOf, COVER, MediaBox, Miniature, Progress, CenterIcon } from './media-box';

const UNKNOWN = { width: 240, height: 240 };
/** The width in px for which a photo's file is chosen. It is enough for the widest window, so a resize needs no other file. */
const SHARPEST = 800;
/** The most pixels that Telegram accepts for a photo. The user's own photo is shown in its original size until it is sent. */
const LARGEST = 5000 ** 2;

export interface PhotoViewProps {
  account: TgAccount;
  photo: td.photo;
  /** Blurs the preview until the user opens the photo. */
  spoiler: boolean;
  /** Missing if the photo can't be opened. */
  onOpen?: () => void;
  /** Replaces the default box, which has the photo's own shape. */
  box?: CSSProperties;
}

export function PhotoView({ account, photo, spoiler, onOpen, box }: PhotoViewProps) {
  const size = bestPhoto(photo.sizes, SHARPEST);
  const file = useFile(account, size?.photo, 'photo');
  // Until the user's own photo is downloaded from the server, the original file is shown.
  const original = useFile(account, photo.sizes.find(isOriginal)?.photo, null);
  const path = file.path ?? original.path;
  return (
    <MediaBox label={t('tg_preview_photo')} box={box ?? boxOf(size ?? UNKNOWN)} onPress={onOpen}>
      <Miniature picture={photo.minithumbnail} blur={spoiler ? 30 : 4} />
      {path !== null && !spoiler && <ReceivedPicture src={localUri(path)} style={COVER} most={LARGEST} />}
      {spoiler && <CenterIcon icon="image" />}
      <Progress file={file} />
    </MediaBox>
  );
}
