// Connects the real TDLib to the simulated data centre, by patching the `tdl` package.
const { createRequire } = require('node:module');

/** Makes `tdl` load the library at `library`, with clients that can connect only to `port`. */
function aim(tdl, { library, port }) {
  const { configure, createBareClient } = tdl;
  const proxy = { _: 'proxy', server: '127.0.0.1', port, type: { _: 'proxyTypeSocks5', username: '', password: '' } };
  tdl.configure = (settings) => configure({ ...settings, tdjson: library });
  tdl.createBareClient = () => {
    const client = createBareClient();
    const network = (type) => client.invoke({ _: 'setNetworkType', type: { _: type } });
    // TDLib must not connect before the proxy is set. It accepts the proxy only after its database is open.
    network('networkTypeNone')
      .then(() => client.invoke({ _: 'addProxy', proxy, enable: true }))
      .then(() => network('networkTypeOther'))
      .catch(() => {});
    return client;
  };
}

/** Runs the app's worker program with the patched `tdl`. */
function work(program, centre) {
  const load = createRequire(program);
  aim(load('tdl'), centre);
  load(program);
}

module.exports = { aim, work };
