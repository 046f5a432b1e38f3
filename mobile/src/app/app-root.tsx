import { useEffect } from 'react';
import { loadThemeChoice } from '../ui/theme';
import { Root } from './root';
import { services } from './services';

/** The whole page, and the owner of everything that runs as long as it is shown. */
export default function AppRoot() {
  useEffect(() => {
    void loadThemeChoice();
    void services().session.start();
  }, []);
  return <Root />;
}
