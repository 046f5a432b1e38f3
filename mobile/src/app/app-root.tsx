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

/** The root component. It starts the services when it is mounted, and stops them when it is removed. */
export default function AppRoot() {
  useEffect(() => {
    // Start these before the session, as each must see every phase of it.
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
