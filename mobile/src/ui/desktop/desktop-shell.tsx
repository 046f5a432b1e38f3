import { useLocale } from '../../i18n/use-locale';
import { Wallpaper } from '../wallpaper';

/** The body of the window while the user is signed in and the key is open. */
export function DesktopShell() {
  useLocale();
  return <Wallpaper data-testid="desktop-shell" style={{ flex: 1 }} />;
}
