// The worker's program: serves the shell with the real library.
import * as tdl from 'tdl';
import { findLibrary } from './library';
import { serve } from './worker';

serve(tdl, () => findLibrary()?.file ?? '');
