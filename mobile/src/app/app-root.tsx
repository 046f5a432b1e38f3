import { useEffect } from 'react';
import { TgCallOverlay } from '../calls/screens';
import { startLifecycle } from '../core/lifecycle';
import { provideServices, services } from '../core/services';
import { TgUnavailableBanner } from '../telegram';
import { AvatarSource } from '../ui/avatar';
import { startInstagram } from './instagram';
import { startPush } from './push';
import { Root } from './root';
import { buildServices } from './services';
import { startTelegram } from './telegram';

provideServices(buildServices);

/** The whole page, and the owner of everything that runs as long as it is shown. */
export default function AppRoot() {
  useEffect(() => {
    // They must all see every phase of the session, so they stand before it starts.
    const starts = [startLifecycle, startPush, startTelegram, startInstagram];
    const stops = starts.map((start) => start(services()));
    void services().session.start();
    return () => {
      for (const stop of stops.toReversed()) stop();
    };
  }, []);
  return (
    <AvatarSource value={services().api}>
      <Root />
      <TgCallOverlay />
      <TgUnavailableBanner />
    </AvatarSource>
  );
}
