// Turns the real library to the data centre, for whoever loads it by "tdl".
const { createRequire } = require('node:module');

/** `tdl` then loads the copy at `library`, and its clients reach nothing but the port. */
function aim(tdl, { library, port }) {
  const { configure, createBareClient } = tdl;
  const proxy = { _: 'proxy', server: '127.0.0.1', port, type: { _: 'proxyTypeSocks5', username: '', password: '' } };
  tdl.configure = (settings) => configure({ ...settings, tdjson: library });
  tdl.createBareClient = () => {
    const client = createBareClient();
    const network = (type) => client.invoke({ _: 'setNetworkType', type: { _: type } });
    // Until the proxy stands, the library must not dial. That is once its folder is open.
    network('networkTypeNone')
      .then(() => client.invoke({ _: 'addProxy', proxy, enable: true }))
      .then(() => network('networkTypeOther'))
      .catch(() => {});
    return client;
  };
}

/** What runs as the app's worker: its own program, which then finds the library turned. */
function work(program, centre) {
  const load = createRequire(program);
  aim(load('tdl'), centre);
  load(program);
}

module.exports = { aim, work };
