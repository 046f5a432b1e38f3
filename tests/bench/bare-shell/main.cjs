// The smallest shell that answers a call of its page. The benchmark compares the product's bridge with it.
const path = require('node:path');
const { app, BrowserWindow, ipcMain, session } = require('electron');

ipcMain.handle('echo', (_event, value) => value);

void app.whenReady().then(() => {
  const site = session.fromPartition('persist:bare');
  site.protocol.handle('app', () => new Response('<!doctype html><title>bare</title>', { headers: { 'content-type': 'text/html' } }));
  const window = new BrowserWindow({ webPreferences: { session: site, preload: path.join(__dirname, 'preload.cjs') } });
  void window.loadURL('app://tessarine/');
});
