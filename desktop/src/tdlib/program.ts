// The entry of the worker process, with the real TDLib.
import * as tdl from 'tdl';
import { findLibrary } from './library';
import { serve } from './worker';

serve(tdl, () => findLibrary()?.file ?? '');
