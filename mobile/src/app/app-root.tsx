import { useEffect } from 'react';
import { AvatarSource } from '../ui/avatar';
import { Root } from './root';
import { services } from './services';

/** The whole page, and the owner of everything that runs as long as it is shown. */
export default function AppRoot() {
  useEffect(() => {
    void services().session.start();
  }, []);
  return (
    <AvatarSource value={services().api}>
      <Root />
    </AvatarSource>
  );
}
