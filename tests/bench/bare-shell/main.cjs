// The least a shell could do for the same work, over the same runtime: the product's shell is measured beside it.
const { readFile } = require('node:fs/promises');
const http = require('node:http');
const path = require('node:path');
const { app, BrowserWindow, ipcMain, session } = require('electron');

const plain = (port, method, body) =>
  new Promise((done, fail) => {
    const request = http.request({ port, host: '127.0.0.1', method, path: '/bytes' }, (answer) => {
      const parts = [];
      answer.on('data', (part) => parts.push(part));
      answer.on('end', () => done(new Uint8Array(Buffer.concat(parts))));
    });
    request.on('error', fail);
    request.end(body);
  });

ipcMain.handle('echo', (_event, value) => value);
ipcMain.handle('read', async (_event, file) => new Uint8Array(await readFile(file)));
ipcMain.handle('get', (_event, port) => plain(port, 'GET'));
ipcMain.handle('post', (_event, port, body) => plain(port, 'POST', body));

void app.whenReady().then(() => {
  const site = session.fromPartition('persist:bare');
  site.protocol.handle('app', () => new Response('<!doctype html><title>bare</title>', { headers: { 'content-type': 'text/html' } }));
  const window = new BrowserWindow({ webPreferences: { session: site, preload: path.join(__dirname, 'preload.cjs') } });
  void window.loadURL('app://tessarine/');
});
