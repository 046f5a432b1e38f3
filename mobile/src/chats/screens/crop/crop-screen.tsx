import { useEffect, useState } from 'react';
import { services } from '../../../core/services';
import { wipe } from '../../../crypto';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../../ui/stack';
import { Text, View } from '../../../ui/kit';
import { Button, useAction } from '../../../ui/screen-kit';
import { MEDIA } from '../../../ui/tokens';
import { ProfileService } from '../../people/profile-service';
import { initial } from './crop';
import { CropFrame } from './crop-frame';
import { avatarJpeg, type PickedPicture } from './picture';

const FRAME = 320;
/** The part of the window's width, in px, that its edges and the settings list take. */
const RESERVED_WIDTH = 100;

/** Crops a picture to the user's new photo. */
export function AvatarCropScreen({ route, navigation }: ScreenProps<PickedPicture>) {
  useLocale();
  useScreenOptions({ title: t('crop_title') });
  const { uri, width, height } = route.params;
  const { api, chats, files } = services();
  const [state, setState] = useState(() => initial(width, height, Math.min(window.innerWidth - RESERVED_WIDTH, FRAME)));
  const { busy, error, run } = useAction();
  useEffect(() => () => void files.discard(uri), [files, uri]);

  const save = async () => {
    const jpeg = await avatarJpeg(uri, state);
    await new ProfileService(api).uploadAvatar(jpeg).finally(() => wipe(jpeg));
    await chats.refreshList(true);
    navigation.goBack();
  };
  return (
    <View style={{ flex: 1, overflow: 'hidden auto', backgroundColor: MEDIA.background }}>
      <View style={{ flex: '1 0 auto', alignItems: 'center', justifyContent: 'center', gap: 12, paddingTop: 16 }}>
        <CropFrame uri={uri} state={state} onChange={setState} />
        <Text
          aria-live="polite"
          style={{ minHeight: 20, padding: '0 16px', fontSize: 14, textAlign: 'center', color: error ? MEDIA.danger : MEDIA.text }}
        >
          {busy ? t('profile_photo_saving') : error}
        </Text>
      </View>
      <View style={{ flex: 'none', display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 12, padding: 16 }}>
        <Button kind="secondary" title={t('cancel')} onPress={navigation.goBack} />
        <Button title={t('crop_save')} busy={busy} onPress={() => run(save)} />
      </View>
    </View>
  );
}
