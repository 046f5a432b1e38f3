import { services, sessionReady } from '../../../core/services';
import { t } from '../../../i18n';
import { HeaderButton } from '../../../ui/stack-header';
import { useTheme } from '../../../ui/theme';

/** Asks where to save a copy of a decrypted file. */
export function ShareButton({ uri, type, onFailure }: { uri: string; type: string; onFailure: (failure: unknown) => void }) {
  const { accent } = useTheme();
  const share = () => {
    if (sessionReady()) services().files.share(uri, type).catch(onFailure);
  };
  return <HeaderButton icon="share" label={t('share')} color={accent} onPress={share} />;
}
