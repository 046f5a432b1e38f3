// The simulated Electron, preloaded with `node -r`: replaces `require('electron')`, and makes `require('original-fs')` return the unpatched
// `fs`.
import Module from 'node:module';
import { treatArchivesAsFolders } from './archive';
import * as standin from './electron';
import { startLiveView } from './live-view';
import { setPerson } from './native';
import { askPerson } from './person';
import { settings } from './settings';

if (settings.person) setPerson({ ask: askPerson });
if (settings.view) startLiveView();

const given: Record<string, unknown> = { electron: standin, 'original-fs': treatArchivesAsFolders() };
const loader = Module as unknown as { _load(request: string, ...rest: unknown[]): unknown };
const load = loader._load;
loader._load = function (request, ...rest) {
  return given[request] ?? load.call(this, request, ...rest);
};
