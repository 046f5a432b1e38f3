// The worker's program without Telegram: the product's own worker over the simulated library.
import { serve } from '../../desktop/src/tdlib/worker';
import { simulated } from './binding';

serve(simulated, () => '');
