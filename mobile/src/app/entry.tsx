import { createRoot } from 'react-dom/client';
import { bridge } from '../desktop/bridge';
import { loadTelegramConfig } from '../telegram';
import AppRoot from './app-root';

const root = createRoot(document.getElementById('root')!, {
  // The error boundary has already logged the error with the screen's name.
  onCaughtError: () => {},
});
// The first render builds the services, which need to know whether this build includes Telegram.
void loadTelegramConfig(bridge).then(() => root.render(<AppRoot />));
