import { useMemo, useState } from 'react';
import { errorText } from '../../../i18n';
import { useScreenOptions, type ScreenProps } from '../../../ui/stack';
import { View } from '../../../ui/kit';
import { MediaFile, MediaNotice } from '../../../ui/media-file';
import { MEDIA } from '../../../ui/tokens';
import { ShareButton } from './share-button';

/** Shows one local picture. The caller discards its file. */
export function ImageScreen({ route: { params } }: ScreenProps<{ uri: string; name: string; type: string }>) {
  const { uri, name, type } = params;
  const [error, setError] = useState<string | null>(null);
  const right = useMemo(() => <ShareButton uri={uri} type={type} onFailure={(failure) => setError(errorText(failure))} />, [uri, type]);
  useScreenOptions({ title: name, right });
  return (
    <View style={{ flex: 1, backgroundColor: MEDIA.background }}>
      <MediaFile key={uri} {...params} />
      {error && <MediaNotice>{error}</MediaNotice>}
    </View>
  );
}
