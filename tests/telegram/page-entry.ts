// Replaces the app's page. It only gives tests access to the page's connection to the Telegram library.
import { bridge } from '../../mobile/src/desktop/bridge';
import { obtainPort } from '../../mobile/src/tg-core/port';
import { TdHub } from '../../mobile/src/tg-core/td-hub';
import { transport } from '../../mobile/src/tg-core/transport';

declare global {
  interface Window {
    hub: TdHub;
    /** The ids of the clients that the worker has created for this page. */
    ids: number[];
    /** Returns a direct port to the worker, for messages that the product's code would never send. */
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
