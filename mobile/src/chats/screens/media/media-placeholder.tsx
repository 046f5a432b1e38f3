import { t } from '../../../i18n';
import { FITTED } from '../../../ui/media-file';
import { View } from '../../../ui/kit';
import { ReceivedPicture } from '../../../ui/received-picture';
import { Spinner } from '../../../ui/spinner';
import { MEDIA } from '../../../ui/tokens';
import type { MediaItem } from '../../files/media-items';

/** The placeholder of an item until it is decrypted. */
export const MediaPlaceholder = ({ item: { thumb }, current }: { item: MediaItem; current: boolean }) => (
  <>
    {thumb && <ReceivedPicture src={thumb} style={{ ...FITTED, filter: 'blur(4px)' }} />}
    {current && (
      <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
        <Spinner size={36} color={MEDIA.text} label={t('media_opening')} />
      </View>
    )}
  </>
);
