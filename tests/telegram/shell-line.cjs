// Loaded before the worker's program: gives it the line that the shell holds, over this process's own channel.
// Every message carries the number of its port, 0 for the shell's.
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
