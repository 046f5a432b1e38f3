// The worker's program without Telegram: the product's own worker over the simulated library.
import { serve } from '../../desktop/src/tdlib/worker';
import { simulated } from './binding';
import { listen } from './control';
import { connectSwitchboard } from './switchboard';

connectSwitchboard();
const { TSR_TDLIB_ROOT: dataRoot } = process.env;
if (dataRoot) listen(dataRoot);
serve(simulated, () => '');
