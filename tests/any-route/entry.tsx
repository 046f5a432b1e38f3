import { createRoot } from 'react-dom/client';
import AppRoot from '../../mobile/src/app/app-root';
import { bridge } from '../../mobile/src/desktop/bridge';
import { loadTelegramConfig } from '../../mobile/src/telegram';
import { navigationRef } from '../../mobile/src/ui/navigation-ref';

void loadTelegramConfig(bridge).then(() => createRoot(document.getElementById('root')!).render(<AppRoot />));
window.addEventListener('open-route', (event) => {
  const { name, params } = (event as CustomEvent).detail;
  navigationRef.navigate(name, params);
});
