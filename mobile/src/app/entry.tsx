import { createRoot } from 'react-dom/client';
import { bridge } from '../desktop/bridge';
import { loadTelegramConfig } from '../telegram';
import AppRoot from './app-root';

const root = createRoot(document.getElementById('root')!, {
  // The boundary that caught it has logged it with the screen's name.
  onCaughtError: () => {},
});
// The services are built at the first drawing, and must know by then whether this build has Telegram.
void loadTelegramConfig(bridge).then(() => root.render(<AppRoot />));
