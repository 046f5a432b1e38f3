import { createRoot } from 'react-dom/client';
import AppRoot from './app-root';

createRoot(document.getElementById('root')!, {
  // The boundary that caught it has logged it with the screen's name.
  onCaughtError: () => {},
}).render(<AppRoot />);
