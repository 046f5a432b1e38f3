// Preloaded with `node -r`: `require('electron')` gives the stand-in.
import Module from 'node:module';
import * as standin from './electron';
import { startLiveView } from './live-view';
import { setPerson } from './native';
import { askPerson } from './person';
import { settings } from './settings';

if (settings.person) setPerson({ ask: askPerson });
if (settings.view) startLiveView();

const loader = Module as unknown as { _load(request: string, ...rest: unknown[]): unknown };
const load = loader._load;
loader._load = function (request, ...rest) {
  return request === 'electron' ? standin : load.call(this, request, ...rest);
};
