// In the place of the app's own page: the core's way to the Telegram library alone, within reach of the test.
import { bridge } from '../../mobile/src/desktop/bridge';
import { obtainPort } from '../../mobile/src/tg-core/port';
import { TdHub } from '../../mobile/src/tg-core/td-hub';
import { transport } from '../../mobile/src/tg-core/transport';

declare global {
  interface Window {
    hub: TdHub;
    /** The clients that the worker has made for this page. */
    ids: number[];
    /** A line to the worker for what the core would never send. */
    barePort(): Promise<MessagePort>;
  }
}

const road = transport();
window.ids = [];
window.hub = new TdHub({
  ...road,
  async createClientId() {
    const id = await road.createClientId();
    window.ids.push(id);
    return id;
  },
});
window.barePort = () => obtainPort(bridge());
