import { useEffect, useRef, useState } from 'react';
import { localUri } from '../../desktop/files-address';
import { MAX_PICTURE_PIXELS } from '../../desktop/files-pictures';
import { t } from '../../i18n';
import { bestPhoto } from '../../tg-core/content';
import type { td, TgAccount } from '../../tg-core';
import { View } from '../../ui/kit';
import { FITTED, MediaNotice } from '../../ui/media-file';
import { ReceivedPicture } from '../../ui/received-picture';
import { Spinner } from '../../ui/spinner';
import { MEDIA } from '../../ui/tokens';
import { useFile } from '../files/use-file';

const WIDTH = 1080;

function fileOf(content: td.StoryContent, alternative: boolean): td.file | undefined {
  if (content['@type'] === 'storyContentPhoto') return bestPhoto(content.photo.sizes, WIDTH)?.photo;
  if (content['@type'] !== 'storyContentVideo') return undefined;
  return (alternative && content.alternative_video ? content.alternative_video : content.video).video;
}

interface StoryMediaProps {
  account: TgAccount;
  story: td.story;
  /** Whether a video plays. Otherwise it is paused. */
  plays: boolean;
}

/** A story's picture or video, as large as possible. */
export function StoryMedia({ account, story: { content }, plays }: StoryMediaProps) {
  /** Whether to use the alternative video. Not every computer can play the main one's format, and most stories have an older one too. */
  const [alternative, setAlternative] = useState(false);
  const [broken, setBroken] = useState(false);
  const { id, path, complete, start } = useFile(account, fileOf(content, alternative), null);
  useEffect(() => {
    if (id && !complete) start();
  }, [id, complete]);

  if (!id) return <MediaNotice>{t('tg_media_unavailable')}</MediaNotice>;
  if (broken) return <MediaNotice>{t('media_unshown')}</MediaNotice>;
  if (path === null)
    return (
      <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
        <Spinner size={36} color={MEDIA.text} label={t('media_opening')} />
      </View>
    );
  const uri = localUri(path);
  const fail = () => (!alternative && 'alternative_video' in content && content.alternative_video ? setAlternative(true) : setBroken(true));
  if (content['@type'] === 'storyContentVideo') return <StoryVideo key={uri} uri={uri} plays={plays} onBroken={fail} />;
  return <ReceivedPicture key={uri} src={uri} alt={t('tg_preview_photo')} most={MAX_PICTURE_PIXELS} onUnshown={fail} style={FITTED} />;
}

function StoryVideo({ uri, plays, onBroken }: { uri: string; plays: boolean; onBroken: () => void }) {
  const film = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    // If the file can't be played, `onError` is called.
    if (plays) film.current?.play().catch(() => {});
    else film.current?.pause();
  }, [plays]);
  return <video ref={film} src={uri} aria-label={t('tg_preview_video')} tabIndex={-1} onError={onBroken} style={FITTED} />;
}
