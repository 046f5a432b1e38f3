// The product's worker with the real library, but without a network: no test may reach Telegram.
const tdl = require('tdl');

const make = tdl.createBareClient;
tdl.createBareClient = () => {
  const client = make();
  client.invoke({ _: 'setNetworkType', type: { _: 'networkTypeNone' } }).catch(() => {});
  return client;
};
require('../../desktop/shell/tdlib-worker.cjs');
