// The baseline: the same updates, serialized in advance, over a plain port.
import { batchFromWorker, toTdlibShape } from '../../../desktop/src/tdlib/wire';
import { updates } from './updates';

const items = updates.map((update) => JSON.stringify({ ...(toTdlibShape(update) as object), '@client_id': 1 }));
const batches = batchFromWorker(items).map((batch) => ({ t: 'batch', items: batch }));

process.parentPort.on('message', ({ ports: [port] }) => {
  port?.on('message', ({ data }) => {
    if (data.t === 'create') port.postMessage({ t: 'created', n: data.n, id: 1 });
    else for (const batch of batches) port.postMessage(batch);
  });
  port?.start();
});
