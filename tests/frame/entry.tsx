import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import AppRoot from '../../mobile/src/app/app-root';

createRoot(document.getElementById('root')!, { onCaughtError: () => {} }).render(
  <StrictMode>
    <AppRoot />
  </StrictMode>,
);
