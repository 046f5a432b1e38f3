import { serve } from '../../desktop/src/tdlib/worker';
import { simulated } from './binding';
import { connectBots } from './bots';
import { listen } from './control';
import { connectSwitchboard } from './switchboard';

/** Starts the app's own worker on the simulated TDLib. */
export function start(): void {
  connectSwitchboard();
  connectBots();
  const { TSR_TDLIB_ROOT: dataRoot } = process.env;
  if (dataRoot) listen(dataRoot);
  serve(simulated, () => '');
}
