import { createRoot } from 'react-dom/client';
import AppRoot from '../../mobile/src/app/app-root';
import { navigationRef } from '../../mobile/src/app/navigation-ref';

createRoot(document.getElementById('root')!).render(<AppRoot />);
window.addEventListener('record-round', (event) => navigationRef.navigate('RoundRecorder', { id: (event as CustomEvent<string>).detail }));
