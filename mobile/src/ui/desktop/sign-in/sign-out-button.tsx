import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { Button, useAction } from '../../screen-kit';

/** Signing out tells the site first, which may take a while. */
export function SignOutButton() {
  const { busy, run } = useAction();
  return <Button kind="link" title={t('sign_out')} busy={busy} onPress={() => run(() => services().session.signOut())} />;
}
