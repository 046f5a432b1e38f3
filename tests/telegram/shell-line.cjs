// Loaded before the worker: connects its `parentPort` to the test over this process's IPC channel. Each message has the number of its port,
// where 0 is the port to the shell.
const { EventEmitter } = require('node:events');

const ports = [];
function open() {
  const number = ports.length;
  const port = Object.assign(new EventEmitter(), { start() {}, close() {}, postMessage: (data) => process.send({ number, data }) });
  ports.push(port);
  return port;
}
process.parentPort = open();
process.on('message', ({ number, data }) => {
  const brought = number === 0 && data.type === 'port' ? [open()] : [];
  ports[number].emit('message', { data, ports: brought });
});
process.on('disconnect', () => process.exit());
