const { contextBridge, ipcRenderer } = require('electron');

const invoke =
  (channel) =>
  (...values) =>
    ipcRenderer.invoke(channel, ...values);
contextBridge.exposeInMainWorld('bare', { echo: invoke('echo'), read: invoke('read'), get: invoke('get'), post: invoke('post') });
